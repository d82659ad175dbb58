/** What an edit changes, as the owner reads it before he approves it. */
import type { EditChange } from '#shared/approval/index.ts';
import { type Block, type BlockDocument, blockSelfText, inlineItemText } from '#shared/documents/index.ts';
import type { Presentation, SlideElement } from '#shared/slides/index.ts';

/** A part of a document that keeps its id. */
interface Part {
  id: string;
  /** What the owner calls it. */
  kind: string;
  /** Such as " on slide 2". */
  where?: string;
  text: string;
  /** All about it that is not text. */
  look: string;
  isTable?: boolean;
  /** The part that takes this one along wherever it goes. */
  within?: string;
}

/** In the order of the document. What is taken out and what comes in at one place is one change. */
function changesBetween(old: Part[], fresh: Part[]): EditChange[] {
  const [oldIds, freshIds] = [old.map(({ id }) => id), fresh.map(({ id }) => id)];
  const staying = inSameOrder(oldIds, freshIds);
  const isMoved = (id: string) => !staying.has(id) && oldIds.includes(id) && freshIds.includes(id);
  const changes: EditChange[] = [];
  let place = 0;
  let added: Part[] = [];
  /** What stood before the next part that stays, and what stands there now. */
  const closeGap = () => {
    const end = old.findIndex(({ id }, index) => index >= place && staying.has(id));
    const out = old.slice(place, end === -1 ? undefined : end).filter(({ id }) => !isMoved(id));
    if (out.length + added.length > 0) changes.push(replaced(out, added, old[end] ?? old.at(-1)));
    place = end === -1 ? old.length : end + 1;
    added = [];
  };
  for (const part of fresh) {
    const before = old[oldIds.indexOf(part.id)];
    if (!before) {
      added.push(part);
      continue;
    }
    if (staying.has(part.id)) closeGap();
    else if (!part.within || !isMoved(part.within)) {
      changes.push({ label: `Move ${nameOf(before)}`, after: part.text, blockId: part.id });
    }
    const change = changed(before, part);
    if (change) changes.push(change);
  }
  closeGap();
  return changes;
}

const placeOfMost = (counts: number[]): number => {
  const most = Math.max(0, ...counts);
  return most === 0 ? -1 : counts.indexOf(most);
};

/** As many ids as possible that stand in one order on both sides: all others came, went or were moved. */
function inSameOrder(old: string[], fresh: string[]): Set<string> {
  const common = fresh.filter((id) => old.includes(id));
  const places = common.map((id) => old.indexOf(id));
  // The longest row that ends at each of them, and the one before it there.
  const lengths: number[] = [];
  const previous: number[] = [];
  for (const place of places) {
    const before = placeOfMost(lengths.map((length, at) => ((places[at] ?? 0) < place ? length : 0)));
    previous.push(before);
    lengths.push(1 + (lengths[before] ?? 0));
  }
  const staying = new Set<string>();
  for (let at = placeOfMost(lengths); at !== -1; at = previous[at] ?? -1) staying.add(common[at] ?? '');
  return staying;
}

const nameOf = ({ kind, where = '' }: Part): string => kind + where;

const joined = (parts: Part[]) =>
  parts
    .map(({ text }) => text)
    .filter((text) => text.trim() !== '')
    .join('\n\n');

function replaced(out: Part[], added: Part[], next: Part | undefined): EditChange {
  const [old, fresh] = [out[0], added[0]];
  // A new block in the place of one like it is the same to whoever reads it.
  if (old && fresh && out.length + added.length === 2 && old.kind === fresh.kind) {
    return changed(old, { ...fresh, id: old.id }) ?? { label: `Change ${nameOf(fresh)}`, blockId: old.id };
  }
  const [before, after] = [joined(out), joined(added)];
  const parts = added.length > 0 ? added : out;
  const [first] = parts;
  const isOneKind = parts.every(({ kind, within }) => kind === first?.kind || within === first?.id);
  const verb = out.length === 0 ? 'Add' : added.length === 0 ? 'Remove' : 'Replace';
  const blockId = out[0]?.id ?? next?.id;
  return {
    label: `${verb} ${isOneKind && first ? nameOf(first) : 'text'}`,
    ...(before && { before }),
    ...(after && { after }),
    ...(blockId && { blockId }),
  };
}

function changed(old: Part, fresh: Part): EditChange | undefined {
  const { id: blockId, text: after } = fresh;
  const name = nameOf(fresh);
  if (old.text !== after) {
    const [before, now] = fresh.isTable ? differingLines(old.text, after) : [old.text, after];
    return { label: `Change ${name}`, before, after: now, blockId };
  }
  if (old.kind !== fresh.kind) return { label: `Turn ${old.kind} into ${name}`, after, blockId };
  return old.look === fresh.look ? undefined : { label: `Change how ${name} looks`, after, blockId };
}

/** Of a table only the rows that are not the same on both sides. */
function differingLines(before: string, after: string): [string, string] {
  const [old, fresh] = [before.split('\n'), after.split('\n')];
  const without = (lines: string[], known: string[]) =>
    lines.filter((line) => !known.includes(line)).join('\n');
  return [without(old, fresh), without(fresh, old)];
}

const BLOCK_KINDS: Readonly<Record<string, string>> = {
  heading: 'heading',
  table: 'table',
  codeBlock: 'code',
  quote: 'quote',
  divider: 'line',
  image: 'picture',
  bulletListItem: 'list item',
  numberedListItem: 'list item',
  checkListItem: 'list item',
};

/** A line for each row. */
const textOf = (block: Block): string =>
  block.content && !Array.isArray(block.content)
    ? block.content.rows
        .map(({ cells }) =>
          cells
            .map((cell) => (Array.isArray(cell) ? cell : cell.content).map(inlineItemText).join(''))
            .join(' · '),
        )
        .join('\n')
    : blockSelfText(block);

const partsOf = (blocks: Block[]): Part[] =>
  blocks.flatMap((block) => {
    const { id, type, props, content, children } = block;
    const part = {
      id,
      kind: BLOCK_KINDS[type] ?? 'text',
      text: textOf(block),
      look: JSON.stringify([type, props, content]),
      isTable: type === 'table',
    };
    return [part, ...partsOf(children).map((child) => ({ within: id, ...child }))];
  });

export const documentChanges = (before: BlockDocument, after: BlockDocument): EditChange[] =>
  changesBetween(partsOf(before.blocks), partsOf(after.blocks));

const textOfElement = ({ content }: SlideElement): string =>
  content.kind === 'text'
    ? content.paragraphs.map(({ runs }) => runs.map(({ text }) => text).join('')).join('\n')
    : '';

/** A slide stands before its elements, so that it can be added, moved and taken out itself. */
const partsOfDeck = ({ slides }: Presentation): Part[] =>
  slides.flatMap(({ id: slideId, elements, ...slide }, index) => [
    { id: slideId, kind: 'slide', where: ` ${index + 1}`, text: '', look: JSON.stringify(slide) },
    ...elements.map((element) => {
      const { id, content, ...look } = element;
      return {
        id: `${slideId} ${id}`,
        kind: content.kind === 'image' ? 'picture' : content.kind,
        where: ` on slide ${index + 1}`,
        text: textOfElement(element),
        look: JSON.stringify([look, content]),
        within: slideId,
      };
    }),
  ]);

export function deckChanges(before: Presentation, after: Presentation): EditChange[] {
  const theme = { label: 'Change the theme', before: before.theme.name, after: after.theme.name };
  return [
    ...(before.theme.id === after.theme.id ? [] : [theme]),
    ...changesBetween(partsOfDeck(before), partsOfDeck(after)),
  ];
}
