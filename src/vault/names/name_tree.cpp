/*
 * Keeps a b-tree in pages: it searches, visits keys in order, inserts with splits, deletes with
 * borrowing and merging, and collects what can still be read of a damaged tree. Tree checks each
 * page that it reads and can copy it into a TreeNode, which is changed in memory and then stored
 * whole. A descent records its way as a list of steps, and insertion and deletion climb back along
 * it to the parents. Reading a child checks that it names its parent as owner, so code that moves
 * keys or children to another node also has to hand over the pages they refer to.
 */
#include "vault/names/name_tree.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "vault/errors.h"

namespace tarn::vault {

namespace {

struct TreeDamage {
  enum : uint8_t { kModule = 4 };
  enum : uint16_t { kOwner = 189, kType = 195, kKeySize = 201, kCount = 207, kLevel = 213, kTooMany = 214 };
};

// Four keys in a node and 2^32 pages make no higher tree.
constexpr uint32_t kMostLevels = 32;
// One less than a leaf's level gives the same value, but no child is read below a leaf, so the two
// don't get mixed up.
constexpr int kAnyLevel = -1;

// Where a way down a tree went.
struct Step {
  uint32_t node = 0;
  uint32_t position = 0;  // of the child that was taken, or of the key
};

// The contents of one node, taken apart to be changed.
struct TreeNode {
  // 0 in a leaf, one more with each step towards the root.
  uint32_t level = 0;
  std::vector<uint32_t> children;  // one more than keys; zeros in a leaf
  std::vector<uint8_t> keys;
};

// Reads, checks and writes single nodes, and edits their copies in memory. The edits change no
// page until Store or Create, and neither of those hands over the pages that moved keys or
// children refer to; SetKeyOwner and SetOwners do that.
class Tree {
 public:
  Tree(VaultTx& tx, const VaultTreeDescriptor& descriptor) : tx_(tx), tree_(descriptor) {}

  // An owner of 0 and a level of kAnyLevel leave those checks out. On damage the page is let go
  // before the report, so callers get a page only together with 0.
  [[nodiscard]] int ReadPage(uint32_t number, uint32_t owner, int level, PageHold* page) {
    if (int error = VaultTxAcquirePage(tx_, number, PageAccess::kRead, page)) return error;
    const uint32_t found_level = Level(*page);
    // Each failed check overwrites the one before, so the report names the last that failed.
    uint16_t fault = 0;
    if (owner != 0 && VaultTxPageOwner(tx_, *page) != owner) fault = TreeDamage::kOwner;
    if ((*page)->Type() != PageType::kDirectory) fault = TreeDamage::kType;
    if ((*page)->Get<uint16_t>(TreeOffset::kKeySize) != tree_.key_size) fault = TreeDamage::kKeySize;
    // Child and key offsets are computed from indexes up to this count, so a larger one would lead
    // out of the node's layout.
    if (Count(*page) > tree_.max_keys) fault = TreeDamage::kCount;
    // The expected level is one less than the parent's, so each way down gets shorter and can't
    // run in a circle.
    if (found_level > kMostLevels || (level != kAnyLevel && found_level != static_cast<uint32_t>(level)))
      fault = TreeDamage::kLevel;
    if (fault == 0) return 0;
    page->Release();
    return VaultTxReportDamage(tx_, TreeDamage::kModule, fault, number);
  }

  // The number of keys before the place; `is_found` when the key there is equal.
  [[nodiscard]] int FindIn(const PageHold& page, const TreeOrder& order, uint32_t* position, bool* is_found) {
    // Halves the range until it is empty. With 5 keys and a place between keys 3 and 4, the
    // middles are 2, 4 and 3, and the position is 4. That is also the index of the child to go
    // down to.
    uint32_t low = 0;
    uint32_t high = Count(page);
    *is_found = false;
    while (low < high) {
      const uint32_t middle = (low + high) / 2;
      int result = 0;
      if (int error = order(KeyIn(page, middle), page.home(), &result)) return error;
      // If the order calls several keys equal, this is whichever the halving meets first;
      // FindFirst is for the edge of such a group.
      if (result == 0) {
        *position = middle;
        *is_found = true;
        return 0;
      }
      (result < 0 ? high : low) = result < 0 ? middle : middle + 1;
    }
    *position = low;
    return 0;
  }

  // Follows an order to the equal key, or to the leaf where it would be.
  [[nodiscard]] int Descend(const VaultTree& tree, const TreeOrder& order, std::vector<Step>* way,
                            bool* is_found) {
    *is_found = false;
    uint32_t owner = tree.owner;
    int level = kAnyLevel;
    for (uint32_t number = tree.root; number != 0;) {
      PageHold page;
      if (int error = ReadPage(number, owner, level, &page)) return error;
      uint32_t position = 0;
      if (int error = FindIn(page, order, &position, is_found)) return error;
      // Recorded before the test, so the last step names the node of the equal key, or the leaf
      // and the index where a new key goes.
      way->push_back({number, position});
      if (*is_found) return 0;
      // The next page has to name this one as its owner and lie one level lower.
      owner = number;
      level = static_cast<int>(Level(page)) - 1;
      number = Child(page, position);
      if (int error = CheckChild(page, number)) return error;
    }
    return 0;
  }

  // The first key that is not before the place, or the first one behind it.
  [[nodiscard]] int FindFirst(const PageHold& page, const TreeOrder& order, bool behind, uint32_t* position) {
    // Goes on at an equal key instead of stopping. If the order gives 1, 0, 0, -1 for four keys,
    // the result is 1, the first equal key, or 3 with `behind`, the first one past them.
    uint32_t low = 0;
    uint32_t high = Count(page);
    while (low < high) {
      const uint32_t middle = (low + high) / 2;
      int result = 0;
      if (int error = order(KeyIn(page, middle), page.home(), &result)) return error;
      const bool is_too_low = result > 0 || (result == 0 && behind);
      (is_too_low ? low : high) = is_too_low ? middle + 1 : middle;
    }
    *position = low;
    return 0;
  }

  // Copies the node, so nothing of it points into the page afterwards. Without owner and level
  // only the page itself is checked, which is enough for nodes that a descent has already checked.
  [[nodiscard]] int Load(uint32_t number, TreeNode* node, uint32_t owner = 0, int level = kAnyLevel) {
    PageHold page;
    if (int error = ReadPage(number, owner, level, &page)) return error;
    const uint32_t count = Count(page);
    node->level = Level(page);
    // Every node has a child more than keys, even a leaf, whose children are zeros; CountOf relies
    // on that.
    node->children.resize(count + 1);
    for (uint32_t i = 0; i <= count; ++i) {
      node->children[i] = Child(page, i);
      if (int error = CheckChild(page, node->children[i])) return error;
    }
    const uint8_t* keys = KeyIn(page, 0);
    node->keys.assign(keys, keys + size_t{count} * tree_.key_size);
    return 0;
  }

  // Replaces the whole contents. The node may have at most max_keys keys, as more children would
  // reach into the place of the keys.
  [[nodiscard]] int Store(uint32_t number, const TreeNode& node) {
    PageHold page;
    if (int error = VaultTxChangePage(tx_, number, &page)) return error;
    Put(page, node);
    return 0;
  }

  // The new node gets its owner here, but its children and the pages of its keys still have their
  // old one until SetOwners is called.
  [[nodiscard]] int Create(const TreeNode& node, uint32_t owner, uint32_t* number) {
    PageHold page;
    if (int error = VaultTxNewPage(tx_, PageType::kDirectory, &page)) return error;
    page->SetOwner(owner);
    Put(page, node);
    *number = page.number();
    // Let go first, so that the callback doesn't run while this page is held. If the callback
    // fails, the page has been made all the same and `number` is set.
    page.Release();
    return tree_.node_created ? tree_.node_created(node.level) : 0;
  }

  [[nodiscard]] int Free(uint32_t number) {
    PageHold page;
    if (int error = VaultTxAcquirePage(tx_, number, PageAccess::kChange, &page)) return error;
    return VaultTxFreePage(tx_, std::move(page));
  }

  // Counted from the children, so a TreeNode that was never filled has no meaningful count.
  uint32_t CountOf(const TreeNode& node) const { return static_cast<uint32_t>(node.children.size()) - 1; }

  const uint8_t* KeyOf(const TreeNode& node, uint32_t index) const {
    return node.keys.data() + size_t{index} * tree_.key_size;
  }

  // Needs at least one key.
  const uint8_t* LastKey(const TreeNode& node) const { return KeyOf(node, CountOf(node) - 1); }

  void SetKey(TreeNode* node, uint32_t index, const uint8_t* key) {
    std::copy_n(key, tree_.key_size, node->keys.begin() + ptrdiff_t{index} * tree_.key_size);
  }

  // The part of a node from a key on.
  TreeNode TailOf(const TreeNode& node, uint32_t first) const {
    // Takes the child before the first key along, so the tail is a complete node again. From key 3
    // of 5 it gets keys 3 and 4 and children 3, 4 and 5.
    return {node.level,
            {node.children.begin() + first, node.children.end()},
            {KeyOf(node, first), LastKey(node) + tree_.key_size}};
  }

  // Takes `count` keys out, and the child behind each.
  void Cut(TreeNode* node, uint32_t first, uint32_t count) {
    // The child before the first key stays. Cutting one key at 2 removes key 2 and child 3.
    const auto key = node->keys.begin() + ptrdiff_t{first} * tree_.key_size;
    node->keys.erase(key, key + ptrdiff_t{count} * tree_.key_size);
    const auto child = node->children.begin() + first + 1;
    node->children.erase(child, child + count);
  }

  // The child goes behind the key, so what was at `position` stays on its left. The node may grow
  // one key beyond max_keys until it is split. `key` must not point into this node's own keys,
  // since the vector moves them.
  void Insert(TreeNode* node, uint32_t position, const uint8_t* key, uint32_t right_child) {
    node->keys.insert(node->keys.begin() + ptrdiff_t{position} * tree_.key_size, key, key + tree_.key_size);
    node->children.insert(node->children.begin() + position + 1, right_child);
  }

  // The entry of a key, and the rest of its name, belong to the node that holds it.
  [[nodiscard]] int SetKeyOwner(const uint8_t* key, uint32_t node) {
    std::vector<uint32_t> pages;
    AddPages(key, &pages);
    return VaultTxAdoptPages(tx_, node, pages);
  }

  // All that a node refers to from some key and child on.
  [[nodiscard]] int SetOwners(const TreeNode& node, uint32_t number, uint32_t first_key,
                              uint32_t first_child) {
    std::vector<uint32_t> pages;
    // A leaf's children are zeros and no pages, so they are left out.
    if (node.level > 0) pages.assign(node.children.begin() + first_child, node.children.end());
    for (uint32_t i = first_key; i < CountOf(node); ++i) AddPages(KeyOf(node, i), &pages);
    return VaultTxAdoptPages(tx_, number, pages);
  }

  // A leaf has no children and an inner node has no gaps. Loops that go down until the child is 0
  // therefore end at a leaf and nowhere else.
  [[nodiscard]] int CheckChild(const PageHold& page, uint32_t child) {
    if ((child == 0) == (Level(page) == 0)) return 0;
    return VaultTxReportDamage(tx_, TreeDamage::kModule, TreeDamage::kLevel, page.home());
  }

  uint32_t Level(const PageHold& page) const { return page->Get<uint16_t>(TreeOffset::kLevel); }
  uint32_t Count(const PageHold& page) const { return page->Get<uint16_t>(TreeOffset::kCount); }
  uint32_t Child(const PageHold& page, uint32_t index) const {
    return page->Get<uint32_t>(tree_.ChildAt(index));
  }
  // Points into the page, so it is good only as long as the page is held.
  const uint8_t* KeyIn(const PageHold& page, uint32_t index) const {
    return page->bytes() + tree_.KeyAt(index);
  }
  TreeKey CopyKey(const PageHold& page, uint32_t index) const {
    const uint8_t* key = KeyIn(page, index);
    return {{key, key + tree_.key_size}, page.home()};
  }

  const VaultTreeDescriptor& descriptor() const { return tree_; }

 private:
  // A zero is no page: a name that fits into its key has no chain.
  void AddPages(const uint8_t* key, std::vector<uint32_t>* pages) const {
    for (uint32_t offset : {KeyOffset::kEntry, KeyOffset::kChain})
      if (const uint32_t page = LoadLittle<uint32_t>(key + offset)) pages->push_back(page);
  }

  void Put(const PageHold& page, const TreeNode& node) {
    // Clears everything from the level on, so a node that got smaller keeps no old keys or
    // children; the header fields before the level stay.
    std::memset(page->bytes() + TreeOffset::kLevel, 0, tree_.page_size - TreeOffset::kLevel);
    page->Set(TreeOffset::kLevel, static_cast<uint16_t>(node.level));
    page->Set(TreeOffset::kKeySize, static_cast<uint16_t>(tree_.key_size));
    page->Set(TreeOffset::kCount, static_cast<uint16_t>(CountOf(node)));
    for (uint32_t i = 0; i < node.children.size(); ++i) page->Set(tree_.ChildAt(i), node.children[i]);
    // The keys begin behind room for max_keys + 1 children, however many there are, so their place
    // doesn't depend on the count.
    std::copy(node.keys.begin(), node.keys.end(), page->bytes() + tree_.KeyAt(0));
  }

  VaultTx& tx_;
  // The descriptor, while `tree_` in the classes below is a Tree. It is a reference and has to
  // outlive this object.
  const VaultTreeDescriptor& tree_;
};

// A node, and what it has to name as its own.
struct NodePlace {
  uint32_t number;
  uint32_t owner;
  // kAnyLevel for a root, whose height isn't known before it is read.
  int level;
};

// Visits keys in order. A crafted tree may name a node more than once, so the nodes are counted.
class Walk {
 public:
  // Order and visitor are kept as references, so the object must not outlive the call that it is
  // made in.
  Walk(VaultTx& tx, const VaultTreeDescriptor& descriptor, const TreeOrder& order, const TreeVisitor& visit)
      : tx_(tx), tree_(tx, descriptor), order_(order), visit_(visit), nodes_left_(VaultTxPageCount(tx)) {}

  [[nodiscard]] int Visit(uint32_t number, uint32_t owner, int level) {
    // Counts down from the number of pages: with 10 of them, the eleventh visit is reported as
    // damage.
    if (nodes_left_-- == 0)
      return VaultTxReportDamage(tx_, TreeDamage::kModule, TreeDamage::kTooMany, number);
    uint32_t first = 0;
    // Without an order the walk starts at the first key. The page is let go at the end of this
    // block, before Load gets it again and before anything is visited.
    if (order_) {
      PageHold page;
      if (int error = tree_.ReadPage(number, owner, level, &page)) return error;
      if (int error = tree_.FindFirst(page, order_, false, &first)) return error;
    }
    TreeNode node;
    if (int error = tree_.Load(number, &node, owner, level)) return error;
    // Runs over the children, one more than the keys, so that the last child is visited too.
    for (uint32_t i = first; i < node.children.size(); ++i) {
      if (node.level > 0)
        if (int error = Visit(node.children[i], number, static_cast<int>(node.level) - 1)) return error;
      // A stop set deeper down ends the loops of all nodes above.
      if (stop_ || i == tree_.CountOf(node)) return 0;
      const uint8_t* key = tree_.KeyOf(node, i);
      int place = 0;
      if (order_)
        if (int error = order_(key, number, &place)) return error;
      // Equal keys stand together, so the first other key behind them ends the walk. The parent
      // then goes on to its own next key, which lies still further on, and ends there as well.
      if (place != 0) return 0;
      // The visitor gets a copy of the key and runs while the walk holds no page.
      if (int error = visit_({{key, key + tree_.descriptor().key_size}, number}, &stop_)) return error;
      if (stop_) return 0;
    }
    return 0;
  }

 private:
  VaultTx& tx_;
  Tree tree_;
  const TreeOrder& order_;
  const TreeVisitor& visit_;
  uint32_t nodes_left_;
  bool stop_ = false;
};

// The same from a place on, without a copy of anything.
class Listing {
 public:
  Listing(VaultTx& tx, const VaultTreeDescriptor& descriptor, const TreeOrder& order, bool behind,
          const TreeKeyVisitor& visit)
      : tx_(tx),
        tree_(tx, descriptor),
        order_(order),
        behind_(behind),
        visit_(visit),
        nodes_left_(VaultTxPageCount(tx)) {}

  [[nodiscard]] int Visit(uint32_t number, uint32_t owner, int level) {
    if (nodes_left_-- == 0)
      return VaultTxReportDamage(tx_, TreeDamage::kModule, TreeDamage::kTooMany, number);
    // Held while its children and keys are visited, so the visitor can read keys in place. All
    // pages from the root down to the current node are held at once.
    PageHold page;
    if (int error = tree_.ReadPage(number, owner, level, &page)) return error;
    uint32_t i = 0;
    // Only the first way down has to look for the place. Nodes that are entered later lie wholly
    // behind it and start at 0.
    if (!is_there_)
      if (int error = tree_.FindFirst(page, order_, behind_, &i)) return error;
    const uint32_t count = tree_.Count(page), here = tree_.Level(page);
    for (;; ++i) {
      const uint32_t child = tree_.Child(page, i);
      if (int error = tree_.CheckChild(page, child)) return error;
      if (child != 0)
        if (int error = Visit(child, number, static_cast<int>(here) - 1)) return error;
      // First set in the leaf where the first way down ends, and then true for the rest of the
      // listing.
      is_there_ = true;
      if (stop_ || i == count) return 0;
      if (int error = visit_(tree_.KeyIn(page, i), page.home(), &stop_)) return error;
      if (stop_) return 0;
    }
  }

 private:
  VaultTx& tx_;
  Tree tree_;
  const TreeOrder& order_;
  const bool behind_;
  const TreeKeyVisitor& visit_;
  uint32_t nodes_left_;
  bool is_there_ = false;  // everything from here on is behind the place
  bool stop_ = false;
};

// Keeps nodes at least half full after a key left one of them.
class Balance {
 public:
  // Half, rounded down, is also the least that a split leaves. With 5 keys at most, 6 are split
  // into 3 and 2 with one going up, and the limit is 2.
  Balance(VaultTx& tx, const VaultTreeDescriptor& descriptor, VaultTree* tree)
      : tx_(tx), tree_(tx, descriptor), root_(&tree->root), least_(descriptor.max_keys / 2) {}

  // `way` leads to the node that lost a key.
  [[nodiscard]] int Run(std::vector<Step> way) {
    // Only a merge takes a key from the parent, so only then does the loop go on one level up. The
    // root may have fewer keys than the others and is left to ShrinkRoot.
    for (; way.size() > 1; way.pop_back()) {
      TreeNode node;
      if (int error = tree_.Load(way.back().node, &node)) return error;
      if (tree_.CountOf(node) >= least_) return 0;
      bool is_done = false;
      if (int error = Fill(way[way.size() - 2], way.back().node, &node, &is_done)) return error;
      if (is_done) return 0;
    }
    return ShrinkRoot();
  }

 private:
  // Takes a key from a neighbour that has more than enough, or makes one node of two.
  [[nodiscard]] int Fill(const Step& up, uint32_t number, TreeNode* node, bool* is_done) {
    TreeNode parent;
    if (int error = tree_.Load(up.node, &parent)) return error;
    // The step above tells which child was taken, so it has to match the real way down;
    // VaultTreeDelete corrects it for a key in an inner node.
    const uint32_t index = up.position;
    const bool has_left = index > 0;
    const bool has_right = index < tree_.CountOf(parent);
    const int level = static_cast<int>(node->level);
    TreeNode left;
    TreeNode right;
    if (has_left)
      if (int error = tree_.Load(parent.children[index - 1], &left, up.node, level)) return error;
    if (has_right)
      if (int error = tree_.Load(parent.children[index + 1], &right, up.node, level)) return error;
    *is_done = true;
    // A neighbour gives a key only if it has more than the least, so it doesn't fall below that
    // itself.
    if (has_left && tree_.CountOf(left) > least_)
      return FromLeft(up.node, &parent, &left, number, node, index);
    if (has_right && tree_.CountOf(right) > least_)
      return FromRight(up.node, &parent, number, node, &right, index);
    *is_done = false;
    // Here the neighbour has at most the least and the node less than that. With 5 keys at most
    // and a least of 2, that makes 2 + 1 + 1 = 4 keys with the separator, which always fits.
    if (has_left) return Merge(up.node, &parent, &left, *node, index - 1);
    if (has_right) return Merge(up.node, &parent, node, right, index);
    *is_done = true;
    return 0;
  }

  [[nodiscard]] int FromLeft(uint32_t up, TreeNode* parent, TreeNode* left, uint32_t number, TreeNode* node,
                             uint32_t index) {
    const uint32_t separator = index - 1;
    // Turns one key through the parent: the separator comes down to the front of the node, and the
    // neighbour's last key takes its place. The neighbour's last child lies between those two
    // keys, so it becomes the node's first child.
    const uint32_t child = left->children.back();
    tree_.Insert(node, 0, tree_.KeyOf(*parent, separator), node->children.front());
    node->children.front() = child;
    tree_.SetKey(parent, separator, tree_.LastKey(*left));
    tree_.Cut(left, tree_.CountOf(*left) - 1, 1);
    if (int error = tree_.Store(parent->children[separator], *left)) return error;
    return StoreMoved(up, *parent, separator, number, *node, 0, child);
  }

  [[nodiscard]] int FromRight(uint32_t up, TreeNode* parent, uint32_t number, TreeNode* node, TreeNode* right,
                              uint32_t index) {
    // The mirror image: the separator goes to the end of the node with the neighbour's first child
    // behind it, and the neighbour's first key goes up.
    const uint32_t child = right->children.front();
    const uint32_t last = tree_.CountOf(*node);
    tree_.Insert(node, last, tree_.KeyOf(*parent, index), child);
    tree_.SetKey(parent, index, tree_.KeyOf(*right, 0));
    // Cut removes the child behind a key, but here the one before it has to go. So the second
    // child is moved to the front first, and its old place is cut.
    right->children.front() = right->children[1];
    tree_.Cut(right, 0, 1);
    if (int error = tree_.Store(parent->children[index + 1], *right)) return error;
    return StoreMoved(up, *parent, index, number, *node, last, child);
  }

  [[nodiscard]] int StoreMoved(uint32_t up, const TreeNode& parent, uint32_t separator, uint32_t number,
                               const TreeNode& node, uint32_t key, uint32_t child) {
    if (int error = tree_.Store(up, parent)) return error;
    if (int error = tree_.Store(number, node)) return error;
    // In a leaf the moved child is 0 and there is nothing to hand over.
    if (child != 0)
      if (int error = VaultTxAdoptPages(tx_, number, {&child, 1})) return error;
    // Two keys changed their node: one now belongs to the parent, the other to the node that was
    // short.
    if (int error = tree_.SetKeyOwner(tree_.KeyOf(parent, separator), up)) return error;
    return tree_.SetKeyOwner(tree_.KeyOf(node, key), number);
  }

  [[nodiscard]] int Merge(uint32_t up, TreeNode* parent, TreeNode* left, const TreeNode& right,
                          uint32_t separator) {
    const uint32_t into = parent->children[separator];
    const uint32_t from = parent->children[separator + 1];
    const uint32_t count = tree_.CountOf(*left);
    // The separator comes down between the two halves, with the right node's first child behind
    // it. It is copied before Cut takes it out of the parent.
    tree_.Insert(left, count, tree_.KeyOf(*parent, separator), right.children.front());
    left->keys.insert(left->keys.end(), right.keys.begin(), right.keys.end());
    left->children.insert(left->children.end(), right.children.begin() + 1, right.children.end());
    tree_.Cut(parent, separator, 1);
    if (int error = tree_.Store(up, *parent)) return error;
    if (int error = tree_.Store(into, *left)) return error;
    // Only what came in gets a new owner. The left node had `count` keys and `count` + 1 children,
    // so the new ones start at those indexes.
    if (int error = tree_.SetOwners(*left, into, count, count + 1)) return error;
    return tree_.Free(from);
  }

  // A root without keys gives way to its only child; the last leaf goes altogether.
  [[nodiscard]] int ShrinkRoot() {
    TreeNode root;
    if (int error = tree_.Load(*root_, &root)) return error;
    if (tree_.CountOf(root) > 0) return 0;
    // The caller's root is replaced before the old page is freed. The child of a leaf is 0, which
    // is how the tree becomes empty.
    return tree_.Free(std::exchange(*root_, root.children.front()));
  }

  VaultTx& tx_;
  Tree tree_;
  uint32_t* const root_;
  const uint32_t least_;
};

}  // namespace

VaultTreeDescriptor VaultDescribeTree(uint32_t page_size, uint32_t inline_units) {
  // Two page numbers take 8 bytes, as much as 4 units of a name, and each unit takes 2. With 12
  // units a key has 32 bytes.
  const uint32_t key_size = (inline_units + 4) * 2;
  // Each key comes with a child number of 4 bytes, and one more child is taken off beforehand.
  // With 32-byte keys and 1000 bytes behind the header, (1000 - 4) / 36 gives 27 keys.
  return {.page_size = page_size,
          .inline_units = inline_units,
          .key_size = key_size,
          .max_keys = (page_size - kPageHeaderSize - 4) / (key_size + 4)};
}

int VaultTreeSearch(VaultTx& tx, const VaultTreeDescriptor& descriptor, const VaultTree& tree,
                    const TreeOrder& order, TreeKey* found) {
  Tree nodes(tx, descriptor);
  std::vector<Step> way;
  bool is_found = false;
  if (int error = nodes.Descend(tree, order, &way, &is_found)) return error;
  if (!is_found) return VaultError::kFileNotFound;
  PageHold page;
  // The way holds only numbers, so the page is read again. Descend has already checked its owner
  // and level.
  if (int error = nodes.ReadPage(way.back().node, 0, kAnyLevel, &page)) return error;
  *found = nodes.CopyKey(page, way.back().position);
  return 0;
}

int VaultTreeList(VaultTx& tx, const VaultTreeDescriptor& descriptor, const VaultTree& tree,
                  const TreeOrder& order, bool behind, const TreeKeyVisitor& visit) {
  return tree.root == 0
             ? 0
             : Listing(tx, descriptor, order, behind, visit).Visit(tree.root, tree.owner, kAnyLevel);
}

int VaultTreeWalk(VaultTx& tx, const VaultTreeDescriptor& descriptor, const VaultTree& tree,
                  const TreeOrder& order, const TreeVisitor& visit) {
  return tree.root == 0 ? 0 : Walk(tx, descriptor, order, visit).Visit(tree.root, tree.owner, kAnyLevel);
}

int VaultTreeListNodes(VaultTx& tx, const VaultTreeDescriptor& descriptor, const VaultTree& tree,
                       std::vector<uint32_t>* nodes) {
  std::vector<NodePlace> places;
  if (tree.root != 0) places.push_back({tree.root, tree.owner, kAnyLevel});
  Tree reader(tx, descriptor);
  for (size_t i = 0; i < places.size(); ++i) {
    // A copy, because push_back below may move the vector's elements.
    const NodePlace place = places[i];
    // The list grows while it is read, level by level, so parents come before their children. More
    // places than pages means that some node is named twice.
    if (places.size() > VaultTxPageCount(tx))
      return VaultTxReportDamage(tx, TreeDamage::kModule, TreeDamage::kTooMany, place.number);
    TreeNode node;
    if (int error = reader.Load(place.number, &node, place.owner, place.level)) return error;
    nodes->push_back(place.number);
    for (uint32_t child : node.children)
      if (child != 0) places.push_back({child, place.number, static_cast<int>(node.level) - 1});
  }
  return 0;
}

int VaultTreeSalvage(VaultTx& tx, const VaultTreeDescriptor& descriptor, const VaultTree& tree,
                     const std::function<bool(uint32_t node)>& claim, std::vector<TreeKey>* keys,
                     std::vector<uint32_t>* lost) {
  std::vector<NodePlace> waiting;
  if (tree.root != 0) waiting.push_back({tree.root, tree.owner, kAnyLevel});
  Tree reader(tx, descriptor);
  // Takes the last place first, so keys from different nodes don't come in the order of the tree.
  // Nothing counts the nodes here; falling levels bound the depth, and `claim` can turn away a
  // node that was already met.
  while (!waiting.empty()) {
    const NodePlace place = waiting.back();
    waiting.pop_back();
    TreeNode node;
    const int error = reader.Load(place.number, &node, place.owner, place.level);
    // Damage costs only this node and what lies below it, while other errors end the whole search.
    if (error != 0 && error != VaultError::kCorrupted) return error;
    // A node that can't be read is not offered to `claim`. The children of a lost node aren't
    // followed.
    if (error != 0 || !claim(place.number)) {
      lost->push_back(place.number);
      continue;
    }
    for (uint32_t child : node.children)
      if (child != 0) waiting.push_back({child, place.number, static_cast<int>(node.level) - 1});
    for (uint32_t i = 0; i < reader.CountOf(node); ++i) {
      const uint8_t* key = reader.KeyOf(node, i);
      keys->push_back({{key, key + descriptor.key_size}, place.number});
    }
  }
  return 0;
}

int VaultTreeInsert(VaultTx& tx, const VaultTreeDescriptor& descriptor, VaultTree* tree,
                    const TreeOrder& order, std::span<const uint8_t> key) {
  Tree nodes(tx, descriptor);
  std::vector<Step> way;
  bool is_found = false;
  if (int error = nodes.Descend(*tree, order, &way, &is_found)) return error;
  if (is_found) return VaultError::kNameExists;

  std::vector<uint8_t> rising(key.begin(), key.end());  // first the new key, then what full nodes give up
  uint32_t right_child = 0;
  uint32_t level = 0;
  // Starts at the leaf, where the new key has no child, and goes up only as long as nodes are too
  // full.
  for (; !way.empty(); ++level) {
    const Step at = way.back();
    way.pop_back();
    TreeNode node;
    if (int error = nodes.Load(at.node, &node)) return error;
    nodes.Insert(&node, at.position, rising.data(), right_child);
    // The new right child already names this node, since it was created with the next step as
    // owner; only the key is left to hand over.
    if (nodes.CountOf(node) <= descriptor.max_keys) {
      if (int error = nodes.Store(at.node, node)) return error;
      return nodes.SetKeyOwner(rising.data(), at.node);
    }
    // The node has max_keys + 1 keys here. With 4 at most, `half` is 2: keys 0 and 1 stay, key 2
    // goes up, and keys 3 and 4 go to the new node.
    const uint32_t half = (descriptor.max_keys + 1) / 2;
    const TreeNode upper = nodes.TailOf(node, half + 1);
    // Copied before Cut, which would destroy it.
    const std::vector<uint8_t> middle(nodes.KeyOf(node, half), nodes.KeyOf(node, half + 1));
    nodes.Cut(&node, half, nodes.CountOf(node) - half);
    if (int error = nodes.Store(at.node, node)) return error;
    // `right_child` has been put into this node by now and can take the number of the new one for
    // the next level up. If the root was split, the owner given here is replaced when the new root
    // adopts its children.
    if (int error = nodes.Create(upper, way.empty() ? tree->owner : way.back().node, &right_child))
      return error;
    if (int error = nodes.SetOwners(upper, right_child, 0, 0)) return error;
    // Before `half` the key stayed in the old node. At `half` it goes on up and gets its owner
    // there; behind it, SetOwners has already dealt with it.
    if (at.position < half)
      if (int error = nodes.SetKeyOwner(rising.data(), at.node)) return error;
    rising = middle;
  }
  // Reached with an empty tree or after the root was split. In an empty tree the level and both
  // children are 0, which makes a leaf with one key; otherwise the old root and its new right half
  // become the children.
  const TreeNode root{level, {tree->root, right_child}, rising};
  if (int error = nodes.Create(root, tree->owner, &tree->root)) return error;
  // The old root now has a parent and has to name it instead of the tree's owner.
  return nodes.SetOwners(root, tree->root, 0, 0);
}

int VaultTreeDelete(VaultTx& tx, const VaultTreeDescriptor& descriptor, VaultTree* tree,
                    const TreeOrder& order, TreeKey* removed) {
  Tree nodes(tx, descriptor);
  std::vector<Step> way;
  bool is_found = false;
  if (int error = nodes.Descend(*tree, order, &way, &is_found)) return error;
  if (!is_found) return VaultError::kFileNotFound;
  const Step at = way.back();
  TreeNode holder;
  if (int error = nodes.Load(at.node, &holder)) return error;
  // Copied out before the node is changed, since the pointer leads into it. The pages that the
  // removed key refers to are not freed here.
  const uint8_t* key = nodes.KeyOf(holder, at.position);
  *removed = {{key, key + descriptor.key_size}, at.node};
  if (holder.level == 0) {
    nodes.Cut(&holder, at.position, 1);
    if (int error = nodes.Store(at.node, holder)) return error;
    return Balance(tx, descriptor, tree).Run(std::move(way));
  }
  // The next key, which is in a leaf, takes the place.
  way.back().position = at.position + 1;
  // Goes down to the leftmost leaf right of the key, whose first key is the next one in order. The
  // steps are added to the way, so that Balance can start at the leaf, the node that really gets
  // shorter.
  TreeNode leaf = holder;
  for (uint32_t child = holder.children[at.position + 1]; leaf.level > 0; child = leaf.children.front()) {
    const uint32_t up = way.back().node;
    if (int error = nodes.Load(child, &leaf, up, static_cast<int>(leaf.level) - 1)) return error;
    way.push_back({child, 0});
  }
  // There would be no key to take from an empty leaf.
  if (nodes.CountOf(leaf) == 0)
    return VaultTxReportDamage(tx, TreeDamage::kModule, TreeDamage::kCount, way.back().node);
  nodes.SetKey(&holder, at.position, nodes.KeyOf(leaf, 0));
  // All children of a leaf are zeros; one goes along with the key so that the count stays right.
  leaf.children.erase(leaf.children.begin());
  leaf.keys.erase(leaf.keys.begin(), leaf.keys.begin() + descriptor.key_size);
  // Both pages have to be written before Balance runs, as it loads the nodes from their pages
  // again.
  if (int error = nodes.Store(at.node, holder)) return error;
  if (int error = nodes.Store(way.back().node, leaf)) return error;
  // The key moved up from the leaf, so its pages now belong to the inner node.
  if (int error = nodes.SetKeyOwner(nodes.KeyOf(holder, at.position), at.node)) return error;
  return Balance(tx, descriptor, tree).Run(std::move(way));
}

int VaultTreeRelease(VaultTx& tx, const VaultTreeDescriptor& descriptor, VaultTree* tree) {
  // All numbers are collected before the first page is freed, because the children are only known
  // from their parents' pages. If the tree can't be read, nothing is freed.
  std::vector<uint32_t> numbers;
  if (int error = VaultTreeListNodes(tx, descriptor, *tree, &numbers)) return error;
  Tree nodes(tx, descriptor);
  for (uint32_t number : numbers)
    if (int error = nodes.Free(number)) return error;
  tree->root = 0;
  return 0;
}

}  // namespace tarn::vault
