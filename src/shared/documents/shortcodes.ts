import type { Block, InlineItem, TextItem } from './schema.ts';

/**
 * A reference to a sourced claim as markdown carries it: `{{claim:ID}}` inside a sentence,
 * `{{claim-block:ID}}` on its own. A render mode may follow the id after a bar.
 */
export interface ShortcodeRef {
  kind: 'block' | 'inline';
  /** Of the claim. */
  id: string;
  render: string;
  /** The shortcode as it was written. */
  text: string;
}

type Segment = { kind: 'text'; text: string } | { kind: 'inline'; ref: ShortcodeRef };

const BLOCK_SHORTCODE = /\{\{claim-block:([\w.:-]+)(?:\|([\w-]+))?\}\}/g;
const INLINE_SHORTCODE = /\{\{claim:([\w.:-]+)(?:\|([\w-]+))?\}\}/g;

// Begins with a private character, so no text of the owner's can look like a placeholder.
const PREFIX = '\uE000claim';
const PLACEHOLDER = new RegExp(`${PREFIX}([0-9a-z]+)END`, 'g');
const WHOLE_PLACEHOLDER = new RegExp(`^${PREFIX}([0-9a-z]+)END$`);
const ISOLATED_PLACEHOLDER = new RegExp(`\n\n(${PREFIX}[0-9a-z]+END)\n\n`, 'g');

/** Replaces the shortcodes by placeholders that any markdown parser takes for a word. */
export function tokenizeShortcodes(markdown: string): { source: string; refs: ShortcodeRef[] } {
  const refs: ShortcodeRef[] = [];
  const placeholder = (ref: ShortcodeRef) => `${PREFIX}${(refs.push(ref) - 1).toString(36)}END`;
  const source = markdown
    .replace(BLOCK_SHORTCODE, (text: string, id: string, render: string | undefined, offset: number) => {
      const token = placeholder({ kind: 'block', id, render: render ?? 'block', text });
      const line = markdown.slice(markdown.lastIndexOf('\n', offset - 1) + 1, offset);
      // A line break would end the row of a table, and the table with it.
      return /^\s*\|/.test(line) ? token : `\n\n${token}\n\n`;
    })
    .replace(INLINE_SHORTCODE, (text: string, id: string, render: string | undefined) =>
      placeholder({ kind: 'inline', id, render: render ?? 'inline', text }),
    );
  return { source, refs };
}

const refOf = (index: string | undefined, refs: readonly ShortcodeRef[]): ShortcodeRef | undefined =>
  refs[Number.parseInt(index ?? '', 36)];

/** Gives a text its shortcodes back, for places that cannot hold a claim. */
const restoreShortcodes = (text: string, refs: readonly ShortcodeRef[]): string =>
  text
    .replace(ISOLATED_PLACEHOLDER, '$1')
    .replace(PLACEHOLDER, (token, index: string) => refOf(index, refs)?.text ?? token);

/** A claim that belongs in a paragraph of its own, and any unknown placeholder, stay text. */
export function splitOnPlaceholders(text: string, refs: readonly ShortcodeRef[]): Segment[] {
  const segments: Segment[] = [];
  let pending = '';
  const flush = () => {
    if (pending !== '') segments.push({ kind: 'text', text: pending });
    pending = '';
  };
  let end = 0;
  for (const match of text.matchAll(PLACEHOLDER)) {
    pending += text.slice(end, match.index);
    end = match.index + match[0].length;
    const ref = refOf(match[1], refs);
    if (ref?.kind === 'inline') {
      flush();
      segments.push({ kind: 'inline', ref });
    } else {
      pending += ref?.text ?? match[0];
    }
  }
  pending += text.slice(end);
  flush();
  return segments;
}

function expandText(item: TextItem, refs: readonly ShortcodeRef[]): InlineItem[] {
  if (!item.text.includes(PREFIX)) return [item];
  if (item.styles.code) return [{ ...item, text: restoreShortcodes(item.text, refs) }];
  return splitOnPlaceholders(item.text, refs).map((segment) =>
    segment.kind === 'text'
      ? { type: 'text', text: segment.text, styles: item.styles }
      : { type: 'sourcedClaimInline', props: { id: segment.ref.id, render: segment.ref.render } },
  );
}

/** Puts the claims into inline content. A link cannot hold one, so it ends before and goes on after. */
export function expandInlinePlaceholders(
  content: readonly InlineItem[],
  refs: readonly ShortcodeRef[],
): InlineItem[] {
  return content.flatMap((item) => {
    if (item.type === 'text') return expandText(item, refs);
    if (item.type !== 'link') return [item];
    const href = restoreShortcodes(item.href, refs);
    const parts = item.content.flatMap((part) => expandText(part, refs));
    const linked = parts.map((part) => (part.type === 'text' ? { ...item, href, content: [part] } : part));
    if (linked.every(({ type }) => type === 'link')) {
      return [{ ...item, href, content: parts.filter((part) => part.type === 'text') }];
    }
    const keepsLink = linked.some(({ type }) => type === 'link');
    return keepsLink
      ? linked
      : [...linked, { ...item, href, content: [{ type: 'text' as const, text: href, styles: {} }] }];
  });
}

function claimOnItsOwn({ type, content }: Block, refs: readonly ShortcodeRef[]): ShortcodeRef | null {
  const [only, ...others] = Array.isArray(content) ? content : [];
  if (type !== 'paragraph' || only?.type !== 'text' || others.length > 0) return null;
  const ref = refOf(WHOLE_PLACEHOLDER.exec(only.text.trim())?.[1], refs);
  return ref?.kind === 'block' ? ref : null;
}

function expandContent({ type, content }: Block, refs: readonly ShortcodeRef[]): Block['content'] {
  if (!content) return content;
  if (!Array.isArray(content)) {
    const expandCell = (cell: (typeof content.rows)[number]['cells'][number]) =>
      Array.isArray(cell)
        ? expandInlinePlaceholders(cell, refs)
        : { ...cell, content: expandInlinePlaceholders(cell.content, refs) };
    return {
      ...content,
      rows: content.rows.map((row) => ({ ...row, cells: row.cells.map(expandCell) })),
    };
  }
  if (type !== 'codeBlock') return expandInlinePlaceholders(content, refs);
  return content.map((item) =>
    item.type === 'text' ? { ...item, text: restoreShortcodes(item.text, refs) } : item,
  );
}

/** Puts the claims in the place of their placeholders. */
export function rehydrateShortcodes(blocks: Block[], refs: readonly ShortcodeRef[]): Block[] {
  if (refs.length === 0) return blocks;
  return blocks.map((block) => {
    const claim = claimOnItsOwn(block, refs);
    if (claim) {
      const props = { id: claim.id, render: claim.render };
      return { id: block.id, type: 'sourcedClaimBlock', props, children: [] };
    }
    return {
      ...block,
      props: Object.fromEntries(
        Object.entries(block.props).map(([name, value]) => [
          name,
          typeof value === 'string' ? restoreShortcodes(value, refs) : value,
        ]),
      ),
      content: expandContent(block, refs),
      children: rehydrateShortcodes(block.children, refs),
    };
  });
}

/** For text that did not come through markdown: its shortcodes of inline claims become claims. */
export const expandInlineShortcodes = (content: readonly InlineItem[]): InlineItem[] =>
  content.flatMap((item) => {
    if (item.type !== 'text' || !item.text.includes('{{claim:')) return [item];
    const { source, refs } = tokenizeShortcodes(item.text);
    return expandText({ ...item, text: source }, refs);
  });
