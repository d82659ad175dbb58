import path from 'node:path';
import { KNOWLEDGE_FOLDERS } from '#shared/knowledge/index.ts';

const NOTE_EXTENSION = /(?<=.)\.(?:md|markdown|txt)$/i;
const FENCE = /^[ \t]*(`{3,}|~{3,})/;
const WIKI_LINK = /\[\[([^[\]\n]+)\]\]/g;
// The label holds no opening bracket, and the rest is bounded: a line of brackets would take quadratic time.
const MARKDOWN_LINK =
  /\[[^[\]\n]*\]\( *(?:<([^>\n]{1,2000})>|([^)\s]{1,2000}))(?:\s+["'(][^)]{0,2000})? *\)/g;
const LEADS_ELSEWHERE = /^(?:[a-z][a-z\d+.-]*:|\/\/|#)/i;

export interface LinkableDoc {
  id: string;
  title: string;
  sourcePath?: string | null;
  folder?: string | null;
  content?: string | null;
}

function stripCodeRegions(markdown: string): string {
  let open: string | undefined;
  const outsideFences = markdown.split(/\r?\n/).filter((line) => {
    const fence = FENCE.exec(line)?.[1];
    const wasOpen = open;
    if (!open) open = fence;
    else if (fence?.startsWith(open)) open = undefined;
    return !wasOpen && !open;
  });
  return outsideFences
    .join('\n')
    .replaceAll(/``[^`]*``/g, ' ')
    .replaceAll(/`[^`\n]*`/g, ' ');
}

const stripAnchor = (target: string): string => target.split(/[#?]/, 1)[0] ?? '';
const stripAnchorAndExtension = (target: string): string => stripAnchor(target).replace(NOTE_EXTENSION, '');

/** The links to other notes that stand outside code, each once, in the order of the text. */
export function parseNoteLinks(markdown: string): { wikilinks: string[]; mdLinks: string[] } {
  const text = stripCodeRegions(markdown);
  const targets = Array.from(
    text.matchAll(WIKI_LINK),
    ([, inner = '']) => inner.split('|', 1)[0]?.trim() ?? '',
  );
  const destinations = Array.from(text.matchAll(MARKDOWN_LINK), ([, angled, bare = '']) => angled ?? bare)
    .filter((destination) => !LEADS_ELSEWHERE.test(destination))
    .map(decoded)
    .filter((destination) => NOTE_EXTENSION.test(stripAnchor(destination)));
  return { wikilinks: distinct(targets.filter(Boolean)), mdLinks: distinct(destinations) };
}

function decoded(destination: string): string {
  try {
    return decodeURIComponent(destination);
  } catch {
    return destination;
  }
}

function distinct(links: string[]): string[] {
  const seen = new Set<string>();
  return links.filter((link) => !seen.has(link.toLowerCase()) && seen.add(link.toLowerCase()));
}

/** Some systems store the accents of file names apart from their letters. */
const fold = (text: string): string => text.trim().normalize().toLowerCase();
const withSlashes = (file: string): string => file.replaceAll('\\', '/');
const pathKey = (file: string): string =>
  fold(path.posix.normalize(withSlashes(file).replace(NOTE_EXTENSION, '')).replace(/^\/+/, ''));
const baseNameKey = (file: string): string => path.posix.basename(pathKey(file));

export const folderOf = ({ folder }: Pick<LinkableDoc, 'folder'>): string =>
  folder?.trim() || KNOWLEDGE_FOLDERS.general;

/** How the notes of a folder hang together. Two notes that link to each other make one connection. */
export function resolveNoteLinks(docs: readonly LinkableDoc[]) {
  const files = docs.filter(({ sourcePath }) => sourcePath);
  const byPath = new Map(files.map((doc) => [pathKey(doc.sourcePath ?? ''), doc]));
  const byBaseName = Map.groupBy(files, (doc) => baseNameKey(doc.sourcePath ?? ''));
  const byTitle = Map.groupBy(docs, (doc) => fold(doc.title));

  const resolve = (link: string, directory: string): LinkableDoc | undefined => {
    const target = stripAnchor(link);
    const atPath = byPath.get(pathKey(`${directory}/${target}`)) ?? byPath.get(pathKey(target));
    // A file name that several notes have does not fall through to the titles.
    const named = byBaseName.get(baseNameKey(target)) ?? byTitle.get(fold(stripAnchorAndExtension(link)));
    return atPath ?? (named?.length === 1 ? named[0] : undefined);
  };

  const connections = new Set<string>();
  const connected = new Set<string>();
  let unresolvedLinkCount = 0;
  for (const doc of docs) {
    const { wikilinks, mdLinks } = parseNoteLinks(doc.content ?? '');
    const directory = path.posix.dirname(withSlashes(doc.sourcePath ?? ''));
    const linked = [
      // "[[#Heading]]" leads to a place in the same note.
      ...wikilinks.map((link) => (link.startsWith('#') ? doc : resolve(link, '.'))),
      ...mdLinks.map((link) => resolve(link, directory)),
    ];
    for (const other of linked) {
      if (!other) unresolvedLinkCount++;
      else if (other !== doc) {
        connections.add([doc.id, other.id].toSorted().join('\n'));
        connected.add(doc.id).add(other.id);
      }
    }
  }
  return {
    noteCount: docs.length,
    folderCount: new Set(docs.map(folderOf)).size,
    connectionCount: connections.size,
    connectedNoteCount: connected.size,
    unresolvedLinkCount,
  };
}
