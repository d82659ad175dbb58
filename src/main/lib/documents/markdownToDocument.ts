import { createRequire } from 'node:module';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { createLogger } from '#main/log/index.ts';
import {
  type BlockDocument,
  convertMarkdown,
  isBlockNoteDocumentJson,
  parseDocumentJson,
} from '#shared/documents/index.ts';
import type * as BlockEditor from './blockEditor.ts';
import type * as HeadlessWindow from './headlessWindow.ts';

// The editor and its page take half a second to load, so the first conversion loads them. `require`,
// because the database is synchronous and so is everything that writes a text to it.
const require = createRequire(import.meta.url);

const PROVIDED = ['document', 'window'] as const;

let inHeadlessDom = false;

/**
 * Runs `fn` with the globals of an empty page, which are gone again afterwards: many libraries take a
 * `window` for a sign that they run in a browser. `fn` is synchronous. Put it around many conversions
 * to give them one page.
 */
export function withHeadlessDom<Result>(fn: () => Result): Result {
  if (inHeadlessDom) return fn();
  const { createHeadlessWindow } = require('./headlessWindow.ts') as typeof HeadlessWindow;
  const provided = createHeadlessWindow();
  const before = PROVIDED.map((name) => [name, Object.getOwnPropertyDescriptor(globalThis, name)] as const);
  inHeadlessDom = true;
  try {
    for (const name of PROVIDED) {
      Object.defineProperty(globalThis, name, { value: provided[name], configurable: true, writable: true });
    }
    return fn();
  } finally {
    for (const [name, descriptor] of before) {
      if (descriptor) Object.defineProperty(globalThis, name, descriptor);
      else Reflect.deleteProperty(globalThis, name);
    }
    inHeadlessDom = false;
  }
}

/** The block document of a markdown text, as the block editor itself reads it. */
export function markdownToDocument(markdown: string): BlockDocument {
  const { blockEditor } = require('./blockEditor.ts') as typeof BlockEditor;
  return withHeadlessDom(() => convertMarkdown(markdown, blockEditor));
}

/** Loads what a conversion needs over two turns, so that synchronous work after it holds the window up less. */
export async function preloadMarkdownConversion(): Promise<void> {
  for (const module of ['./blockEditor.ts', './headlessWindow.ts']) {
    require(module);
    await nextTurn();
  }
}

const log = createLogger('documents');

/** A text as memory items store it, from markdown or from the JSON of a document. */
export function normalizeMemoryContent(content: string): { json: string; document: BlockDocument } {
  if (isBlockNoteDocumentJson(content)) {
    try {
      return { json: content, document: parseDocumentJson(content) };
    } catch (err) {
      log.warn({ err }, 'A stored document does not match the document schema; it is read as markdown');
    }
  }
  const document = markdownToDocument(content);
  return { json: JSON.stringify(document), document };
}

/** A text as knowledge documents store it, from markdown or from the JSON of a document. */
export const normalizeKnowledgeContent = (raw: string): string => normalizeMemoryContent(raw).json;
