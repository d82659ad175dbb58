import { diffArrays } from 'diff';
import { type Block, type BlockDocument, canonicalJson } from '#shared/documents/index.ts';
import { generateId } from '#shared/ids.ts';
import { isBlank, storedBlocks } from './storedContent.ts';

/** New blocks in place of the earlier ones from `from` up to `to`, of which there may be none. */
interface Change {
  from: number;
  to: number;
  blocks: Block[];
}

interface Region extends Omit<Change, 'blocks'> {
  mine: Change[];
  theirs: Change[];
}

/**
 * Joins what the owner has typed with what somebody else has stored meanwhile; undefined when nobody has. Where
 * both changed the same block, both texts stay, the owner's first.
 */
export function mergeTyped(typedOver: string, text: string, storedText: string): BlockDocument | undefined {
  if (typedOver === storedText) return undefined;
  const [before, typed, stored] = [typedOver, text, storedText].map((content) =>
    storedBlocks({ content, contentFormat: null }),
  ) as [Block[], Block[], Block[]];
  const theirChanges = changesOf(before, stored);
  if (theirChanges.length === 0) return undefined;
  // The editor ends every text with an empty line, which nobody's new paragraph has to follow.
  const end = typed.findLastIndex((block) => !isBlank(block)) + 1;
  const merged: Block[] = [];
  let at = 0;
  for (const { from, to, mine, theirs } of regionsOf(changesOf(before, typed.slice(0, end)), theirChanges)) {
    merged.push(...before.slice(at, from));
    const owners: Block[] = [];
    for (at = from; at <= to; at++) {
      owners.push(...mine.filter((change) => change.from === at).flatMap(({ blocks }) => blocks));
      const isGone = [...mine, ...theirs].some((change) => change.from <= at && at < change.to);
      if (at < to && !isGone) owners.push(...before.slice(at, at + 1));
    }
    at = to;
    const known = new Set(owners.map(spellingOf));
    const others = theirs.flatMap(({ blocks }) => blocks);
    merged.push(...owners, ...others.filter((block) => !known.has(spellingOf(block))));
  }
  const blocks = withOwnIds([...merged, ...before.slice(at), ...typed.slice(end)]);
  return { schemaVersion: 1, warnings: [], blocks };
}

/** Every conversion gives blocks new ids, so they are known by what they say. */
function spellingOf(block: Block): string {
  const withoutIds = (given: Block): object => ({
    ...given,
    id: '',
    children: given.children.map(withoutIds),
  });
  return canonicalJson(withoutIds(block), 'blocks');
}

function changesOf(before: Block[], after: Block[]): Change[] {
  const changes: Change[] = [];
  let [at, next] = [0, 0];
  for (const { added, removed, value } of diffArrays(before.map(spellingOf), after.map(spellingOf))) {
    const last = changes.at(-1);
    const change = last?.to === at ? last : { from: at, to: at, blocks: [] };
    if (change !== last && (added || removed)) changes.push(change);
    if (added) change.blocks.push(...after.slice(next, next + value.length));
    if (!added) at += value.length;
    if (!removed) next += value.length;
    if (removed) change.to = at;
  }
  return changes;
}

/** Changes of the same blocks, or new blocks at the same place, belong together. */
function regionsOf(mine: Change[], theirs: Change[]): Region[] {
  const regions: Region[] = [];
  const all = [...mine, ...theirs].toSorted((a, b) => a.from - b.from || a.to - b.to);
  for (const change of all) {
    const { from, to } = change;
    let region = regions.at(-1);
    if (!region || (from >= region.to && !(from === region.from && to === region.to))) {
      region = { from, to, mine: [], theirs: [] };
      regions.push(region);
    }
    region.to = Math.max(region.to, to);
    (mine.includes(change) ? region.mine : region.theirs).push(change);
  }
  return regions;
}

/** Two texts of one block cannot share its id. */
function withOwnIds(blocks: Block[], taken = new Set<string>()): Block[] {
  return blocks.map((block) => {
    const id = taken.has(block.id) ? generateId() : block.id;
    taken.add(id);
    return { ...block, id, children: withOwnIds(block.children, taken) };
  });
}
