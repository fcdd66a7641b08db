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
            if (!block || block.at >= block.text.length)
                file[blockOfFile] = block = { text: session.readLines(file), at: 0 };
            if (block.text === "")
                return null;
            const found = block.text.indexOf("\n", block.at);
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
    // and a pattern between slashes that it can't read, such as one with a lookbehind, never matches anything.
    const define = (type, functions) => keys(functions).forEach(
        name => defineProperty(type.prototype, name, { writable: true, configurable: true, value: functions[name] }));
    const { filter, sort } = Array.prototype;
    const { exec } = RegExp.prototype;
    const { replace, search, split } = String.prototype;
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
    const mayMatchNothing = pattern =>
        exec.call(copyOf(pattern), "") || exec.call(/[$^]|\\b|\(\?[=!]/i, pattern.source);
    define(Array, {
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
            const found = exec.call(this, text);
            if (!found && !this[isReadable])
                Reflect.set(this, isReadable, copyOf(this)); // which passes over a frozen pattern
            return found;
        },
        test(text) { return this.exec(text) !== null; }
    });
    define(String, {
        replace(...given) {
            const [pattern, by] = given;
            return pattern instanceof RegExp && mayMatchNothing(pattern) ? pattern[Symbol.replace](this, by)
                                                                         : replace.apply(this, given);
        },
        search(pattern) { return search.call(this, pattern instanceof RegExp ? copyOf(pattern) : pattern); },
        split(...given) {
            const [pattern, most = -1] = given;
            return pattern instanceof RegExp && mayMatchNothing(pattern) ? pattern[Symbol.split](this, most)
                                                                         : split.apply(this, given);
        }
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
