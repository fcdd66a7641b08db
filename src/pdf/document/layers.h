#pragma once

#include "pdf/objects/document.h"

#include <set>
#include <span>

// A layer of a document: parts of its pages that are shown or hidden together.
class GOOCGroup
{
public:
    explicit GOOCGroup(GADict dictionary) : dictionary(std::move(dictionary)) {}

    // Returns an empty text when the layer has no name.
    std::string GetName() const;

    // Returns the name in apostrophes, for messages.
    std::string Describe() const;

    void SetName(std::string_view name);
    bool operator==(const GOOCGroup &other) const { return dictionary.IsSame(other.dictionary); }

    GADict dictionary;
};

// The tree in which readers list the layers: a layer, or a list with or without a label.
struct GOOCOrderNode
{
    std::string label;
    std::optional<GOOCGroup> group;
    std::vector<GOOCOrderNode> children;
};

// One set of states of the layers.
class GOOCConfig
{
public:
    explicit GOOCConfig(GADict dictionary, bool isDefault = false) : dictionary(std::move(dictionary)), isDefault(isDefault) {}

    // Returns true when the layer is shown.
    bool GetGroupState(const GOOCGroup &group) const;

    void SetGroupState(const GOOCGroup &group, bool on);

    // The layers must be different ones.
    void SetGroupStates(std::span<const std::pair<GOOCGroup, bool>> states);

    GOOCOrderNode ReadOrderTree() const;

    // Writes the order. A root without children removes it.
    void WriteOrderTree(const GOOCOrderNode &root);

    void AddToOrder(const GOOCGroup &group);
    void RemoveGroup(const GOOCGroup &group);

    GADict dictionary;

    // A document opens with its default configuration, so a layer whose state that leaves unchanged is shown.
    bool isDefault;
};

// The states in a configuration at one moment. A configuration searches its lists for each layer that it is asked for; this
// doesn't.
class GOOCStates
{
public:
    explicit GOOCStates(const GOOCConfig &config);
    bool IsOn(const GOOCGroup &group) const;

    // Returns true when choosing the configuration leaves the layer shown or hidden as it was before.
    bool LeavesUnchanged(const GOOCGroup &group) const;

private:
    bool isOnAtFirst_;
    bool isUnchangedAtFirst_;
    std::set<GAObjectID> on_;
    std::set<GAObjectID> off_;
};

// All layers of a document with their configurations. A missing list or default configuration is made on loading.
class GOOCProperties
{
public:
    static std::optional<GOOCProperties> Find(const GADoc &document);
    static GOOCProperties FindOrCreate(GADoc document);

    std::vector<GOOCGroup> GetGroups() const;
    GOOCGroup CreateGroup(std::string_view name);
    void AddGroup(const GOOCGroup &group, bool toOrder);

    // The properties leave the catalog with their last layer.
    void RemoveGroup(const GOOCGroup &group);
    GOOCConfig GetDefaultConfig() const;
    std::vector<GOOCConfig> GetAlternateConfigs() const;
    void AddConfig(GADict config);

private:
    GOOCProperties(GADoc document, GADict properties);

    GADoc document_;
    GADict properties_;
};
