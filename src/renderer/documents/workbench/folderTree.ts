import {
  compareNames,
  isDocument,
  segmentsOf,
  storedPathOf,
  type ListedDocument,
} from '../library/documentList.ts';

interface FolderNode {
  id: string;
  type: 'folder';
  name: string;
  path: string;
  /** The documents in it and in its subfolders. */
  count: number;
  readonly children: readonly TreeNode[];
}

interface FileNode {
  id: string;
  type: 'file';
  name: string;
  doc: ListedDocument;
}

export type TreeNode = FolderNode | FileNode;

const compareNodes = (a: TreeNode, b: TreeNode) =>
  Number(a.type === 'file') - Number(b.type === 'file') || compareNames(a.name, b.name);

/** Most folders stay closed, so what is inside is put in order once somebody looks. */
function folderNode(path: string, name: string, inside: readonly TreeNode[]): FolderNode {
  let children: TreeNode[] | undefined;
  return {
    id: `folder-${path}`,
    type: 'folder',
    name,
    path,
    count: 0,
    get children() {
      return (children ??= inside.toSorted(compareNodes));
    },
  };
}

export const fileNode = (doc: ListedDocument): FileNode => ({
  id: `file-${doc.id}`,
  type: 'file',
  name: doc.name,
  doc,
});

/** Folders first, then documents, each by name. A folder that only documents mention is there too. */
export function buildFolderTree(rows: readonly ListedDocument[]): readonly TreeNode[] {
  const open = (path: string, name: string) => {
    const inside: TreeNode[] = [];
    return { node: folderNode(path, name, inside), inside };
  };
  const root = open('', '');
  const index = new Map<string, typeof root>();

  /** The folders from the top down to the path. */
  const ensureFolderPath = (folderPath: string) => {
    let parent = root;
    return segmentsOf(folderPath).map((name) => {
      const path = parent === root ? name : `${parent.node.path}/${name}`;
      const folder = index.get(path) ?? open(path, name);
      if (!index.has(path)) {
        index.set(path, folder);
        parent.inside.push(folder.node);
      }
      parent = folder;
      return folder;
    });
  };

  for (const [path, here] of Map.groupBy(rows, storedPathOf)) {
    const chain = ensureFolderPath(path);
    const docs = here.filter(isDocument);
    for (const { node } of chain) node.count += docs.length;
    const { inside } = chain.at(-1) ?? root;
    for (const doc of docs) inside.push(fileNode(doc));
  }
  return root.node.children;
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
