/** From the blocks in the editor to the text that is stored. */
import {
  BlockSchema,
  blockSelfText,
  headingLevel,
  type BlockDocument,
  type Block,
} from '#shared/documents/index.ts';
import { cutAtWord } from '#shared/cutAtWord.ts';

interface Nested<Self> {
  type: string;
  children: Self[];
}

/** They stand in the editor while they are shown, and never in the document. */
const AI_BLOCK_TYPES: ReadonlySet<string> = new Set(['aiGhost', 'tailorSuggestion', 'copilotEdit']);

export const isAiBlockType = (type: string): boolean => AI_BLOCK_TYPES.has(type);

/** A block that is refused takes its children with it. */
function filterBlocksDeep<Item extends Nested<Item>>(
  blocks: readonly Item[],
  predicate: (block: Item) => boolean,
): Item[] {
  return blocks
    .filter(predicate)
    .map((block) =>
      block.children.length > 0 ? { ...block, children: filterBlocksDeep(block.children, predicate) } : block,
    );
}

export const stripGhostBlocks = <Item extends Nested<Item>>(blocks: readonly Item[]): Item[] =>
  filterBlocksDeep(blocks, ({ type }) => !isAiBlockType(type));

/** The editor hands out the same object for a block until it changes, so a key costs one block's work. */
const checked = new WeakMap<object, { block: Block; text: string }>();

/** Null when a block is not one that can be stored. */
export function serializeBlocks<Item extends Nested<Item>>(
  liveBlocks: readonly Item[],
): { document: BlockDocument; text: string } | null {
  const blocks: Block[] = [];
  const texts: string[] = [];
  for (const live of liveBlocks) {
    if (isAiBlockType(live.type)) continue;
    let known = checked.get(live);
    if (!known) {
      const { data: block } = BlockSchema.safeParse(stripGhostBlocks([live])[0]);
      if (!block) return null;
      known = { block, text: JSON.stringify(block) };
      checked.set(live, known);
    }
    blocks.push(known.block);
    texts.push(known.text);
  }
  return {
    document: { schemaVersion: 1, warnings: [], blocks },
    text: `{"schemaVersion":1,"warnings":[],"blocks":[${texts.join(',')}]}`,
  };
}

const NAME_CHARS = 60;

/** Names a text that has no title. */
export const firstLineOf = ({ blocks }: Pick<BlockDocument, 'blocks'>): string | null =>
  blocks.map((block) => cutAtWord(blockSelfText(block).trim(), NAME_CHARS)).find((line) => line !== '') ??
  null;

export function extractFirstHeadingLevel1PlainText({ blocks }: Pick<BlockDocument, 'blocks'>): string | null {
  for (const block of blocks) {
    const own = block.type === 'heading' && headingLevel(block) <= 1 ? blockSelfText(block).trim() : '';
    const title = own || extractFirstHeadingLevel1PlainText({ blocks: block.children });
    if (title) return title;
  }
  return null;
}
