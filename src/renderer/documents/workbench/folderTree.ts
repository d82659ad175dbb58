import {
  compareNames,
  folderPathOf,
  isDocument,
  segmentsOf,
  type ListedDocument,
} from '../library/documentList.ts';

interface FolderNode {
  id: string;
  type: 'folder';
  name: string;
  path: string;
  /** The documents in it and in its subfolders. */
  count: number;
  children: TreeNode[];
}

interface FileNode {
  id: string;
  type: 'file';
  name: string;
  doc: ListedDocument;
}

export type TreeNode = FolderNode | FileNode;

const folderNode = (path: string, name: string): FolderNode => ({
  id: `folder-${path}`,
  type: 'folder',
  name,
  path,
  count: 0,
  children: [],
});

export const fileNode = (doc: ListedDocument): FileNode => ({
  id: `file-${doc.id}`,
  type: 'file',
  name: doc.name,
  doc,
});

/** Folders first, then documents, each by name. A folder that only documents mention is there too. */
export function buildFolderTree(rows: readonly ListedDocument[]): TreeNode[] {
  const root = folderNode('', '');
  const index = new Map([['', root]]);

  /** The folders from the top down to the path. */
  const ensureFolderPath = (folderPath: string): FolderNode[] => {
    let parent = root;
    return segmentsOf(folderPath).map((name) => {
      const path = parent === root ? name : `${parent.path}/${name}`;
      let node = index.get(path);
      if (!node) {
        node = folderNode(path, name);
        index.set(path, node);
        parent.children.push(node);
      }
      parent = node;
      return node;
    });
  };

  for (const row of rows) {
    const chain = ensureFolderPath(folderPathOf(row));
    if (!isDocument(row)) continue;
    for (const folder of chain) folder.count += 1;
    (chain.at(-1) ?? root).children.push(fileNode(row));
  }
  for (const { children } of index.values()) {
    children.sort(
      (a, b) => Number(a.type === 'file') - Number(b.type === 'file') || compareNames(a.name, b.name),
    );
  }
  return root.children;
}

/** What shows of a tree, from top to bottom. */
export const visibleNodes = (
  nodes: readonly TreeNode[],
  isOpen: (path: string) => boolean,
  depth = 0,
): { node: TreeNode; depth: number }[] =>
  nodes.flatMap((node) => [
    { node, depth },
    ...(node.type === 'folder' && isOpen(node.path) ? visibleNodes(node.children, isOpen, depth + 1) : []),
  ]);

/** The format of an imported file, else an ending of its name that is no plain text's. */
export function formatBadge(format: string | null, name: string): string | undefined {
  if (format && format !== 'md') return format.toUpperCase();
  return /.\.(?!(?:md|txt)$)([a-z\d]{1,5})$/i.exec(name)?.[1]?.toUpperCase();
}
