// Makes the classes, and returns what is needed to make stand-ins for the server's objects. A stand-in's functions convert their
// arguments to the types of the parameters and pass the call on. Arguments beyond the last parameter are ignored, unless the
// function ends in several parameters of any type, as those do that take any number of values.
export default function (session, global, classes, handleName) {
    const { create, defineProperty, keys } = Object;
    const toText = String;
    const converters = { QString: v => toText(v ?? ""), int: v => v | 0, double: Number, bool: Boolean };
    const forward = (target, name, types, given) => {
        const values = types.slice(0, given.length).map((type, i) => converters[type] ? converters[type](given[i]) : given[i]);
        if (given.length > types.length && types[types.length - 2] === "QVariant")
            values[types.length - 1] = given.slice(types.length - 1).reduce((all, value) => all.concat(value), []);
        return session.invoke(target, name, values);
    };
    // A question to the server takes long, because another process must get its turn. So the lines of a file come in blocks. A
    // symbol of the file holds them: Qt's WeakMap crashes after the garbage collector has freed a key.
    const blockOfFile = Symbol();
    const takeRestOfBlock = file => {
        const block = file[blockOfFile];
        file[blockOfFile] = undefined;
        return block ? block.text.slice(block.at) : "";
    };
    const functionsOfFile = {
        readLine(file) {
            let block = file[blockOfFile];
            if (!block || block.at >= block.text.length) {
                const text = session.readLines(file);
                const lineEnd = block?.lineEnd ?? (text.includes("\n") ? "\n" : "\r");
                file[blockOfFile] = block = { text, at: 0, lineEnd };
            }
            if (block.text === "")
                return null;
            const found = block.text.indexOf(block.lineEnd, block.at);
            const end = found < 0 ? block.text.length : found;
            const line = block.text.slice(block.at, end);
            block.at = end + 1;
            return line.endsWith("\r") ? line.slice(0, -1) : line;
        },
        read: file => takeRestOfBlock(file) + forward(file, "read", [], []),
        open(file, given) {
            takeRestOfBlock(file);
            return forward(file, "open", ["QString"], given);
        },
        close(file) {
            takeRestOfBlock(file);
            return forward(file, "close", [], []);
        }
    };
    // Qt's engine lacks flat(). Its sort() mixes up equal items, its replace() and split() go wrong where a match has no length,
    // and a pattern between slashes that it can't read, such as one with a lookbehind, never matches anything. It tries one with
    // the flag u only where the search begins. It takes no length for 0 in substr(), and fill() needs a value. JSON.parse() does
    // nothing with its function, and JSON.stringify() nothing with a list of names.
    const define = (type, functions) => keys(functions).forEach(
        name => defineProperty(type.prototype, name, { writable: true, configurable: true, value: functions[name] }));
    const { fill, filter, sort } = Array.prototype;
    const { exec } = RegExp.prototype;
    const { parse, stringify } = JSON;
    const { replace, split, substr } = String.prototype;
    const sorted = (items, compare) => {
        if (items.length < 2)
            return items;
        const half = items.length >> 1;
        const [left, right] = [items.slice(0, half), items.slice(half)].map(part => sorted(part, compare));
        const all = [];
        let l = 0;
        let r = 0;
        while (l < left.length && r < right.length)
            all.push(compare(left[l], right[r]) > 0 ? right[r++] : left[l++]);
        return all.concat(left.slice(l), right.slice(r));
    };
    const isReadable = Symbol();
    // Throws an error when the pattern can't be read.
    const copyOf = ({ source, flags }) => new RegExp(source, flags);
    // The slower functions of the patterns themselves are right, but take much memory where a large text has many matches.
    const needsSlowOnes = pattern => pattern instanceof RegExp &&
        (pattern.unicode || exec.call(copyOf(pattern), "") || exec.call(/[$^]|\\b|\(\?[=!]/i, pattern.source));
    // The slower functions don't know that "$12" stands for the first group and a 2 where there is no twelfth group.
    const withKnownGroups = (by, { source, flags }) => {
        if (typeof by !== "string" || !exec.call(/\$[1-9]\d/, by))
            return by;
        const groups = exec.call(copyOf({ source: source + "|", flags }), "").length - 1;
        return replace.call(by, /\$(?:\$|([1-9])(\d))/g, (all, first, second) =>
            first <= groups && first + second > groups ? "$0" + first + second : all);
    };
    // Finds a pattern with the flag u behind this place.
    const findBehind = (start, pattern, text) => {
        const here = copyOf({ source: pattern.source, flags: pattern.flags + "y" });
        for (let at = start; at < text.length;) {
            at += text.codePointAt(at) > 0xFFFF ? 2 : 1;
            here.lastIndex = at;
            const found = exec.call(here, text);
            if (found && pattern.global)
                pattern.lastIndex = here.lastIndex;
            if (found)
                return found;
        }
        return null;
    };
    // What the function makes of a value, after all that it holds.
    const revived = (holder, name, revive) => {
        const value = holder[name];
        if (value instanceof Object)
            keys(value).forEach(part => {
                if ((value[part] = revived(value, part, revive)) === undefined)
                    delete value[part];
            });
        return revive.call(holder, name, value);
    };
    const onlyThese = names => (_, value) => {
        if (!(value instanceof Object) || Array.isArray(value))
            return value;
        return names.filter(name => name in value).reduce((part, name) => { part[name] = value[name]; return part; }, {});
    };
    JSON.parse = (text, revive) => typeof revive === "function" ? revived({ "": parse(text) }, "", revive) : parse(text);
    JSON.stringify = (value, choice, ...indent) =>
        stringify(value, Array.isArray(choice) ? onlyThese(choice) : choice, ...indent);
    define(Array, {
        fill(value, ...range) { return fill.call(this, value, ...range); },
        flat(depth = 1) {
            return this.reduce((all, item) => all.concat(Array.isArray(item) && depth >= 1 ? item.flat(depth - 1) : [item]), []);
        },
        sort(compare) {
            if (!compare)
                return sort.call(this);
            const items = sorted(filter.call(this, item => item !== undefined), compare);
            for (let i = 0; i < this.length; ++i)
                this[i] = items[i];
            return this;
        }
    });
    define(RegExp, {
        exec(text) {
            const start = this.global ? this.lastIndex : 0;
            const found = exec.call(this, text);
            if (!found && !this[isReadable])
                Reflect.set(this, isReadable, copyOf(this)); // which passes over a frozen pattern
            return found || !this.unicode || this.sticky ? found : findBehind(start, this, toText(text));
        },
        test(text) { return this.exec(text) !== null; }
    });
    define(String, {
        replace(...given) {
            const [pattern, by] = given;
            return needsSlowOnes(pattern)
                ? pattern[Symbol.replace](this, withKnownGroups(by, pattern)) : replace.apply(this, given);
        },
        search(pattern) {
            const found = (pattern instanceof RegExp ? copyOf(pattern) : new RegExp(pattern)).exec(this);
            return found ? found.index : -1;
        },
        split(...given) {
            const [pattern, most = -1] = given;
            return needsSlowOnes(pattern) ? pattern[Symbol.split](this, most) : split.apply(this, given);
        },
        substr(start, length = Infinity) { return substr.call(this, start, length); }
    });
    for (const name of keys(classes)) {
        const make = global[name] = function (...given) { return session.construct(name, given); };
        classes[name].forEach(f => { make[f] = (...given) => forward(name, f, session.staticParameters(name, f), given); });
    }
    return {
        makePrototype(type, members) {
            const prototype = create(Object.prototype, { toString: { value: () => type, writable: true } });
            keys(members).forEach(name => {
                const own = type === "ScriptFile" && functionsOfFile[name];
                defineProperty(prototype, name, { enumerable: true, get() {
                    if (own)
                        return (...given) => own(this, given);
                    return members[name] ? (...given) => forward(this, name, members[name], given) : session.invoke(this, name, []);
                } });
            });
            return prototype;
        },
        makeStandIn: (prototype, handle) => create(prototype, { [handleName]: { value: handle } }),
        // What a function throws may be anything, so its result and what it threw come back apart.
        call(f, list) {
            try { return { value: f(...list) }; } catch (thrown) { return { thrown }; }
        }
    };
}
