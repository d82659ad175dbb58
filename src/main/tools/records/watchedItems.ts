import type { AgentTask } from '#main/contracts/agents.ts';
import { textList } from '../support/inputText.ts';
import { earlierValues, type Fields } from './changedValues.ts';
import { findSeen } from './seenItems.ts';

/** What a workflow watches stands in its plan, and holds also when the agent forgets to pass it on. */
export function plannedChangesIn(
  { compiledSteps = [] }: Pick<AgentTask, 'compiledSteps'>,
  stream: string,
): string[] | undefined {
  const step = compiledSteps.find(
    ({ toolName, staticInputs }) => toolName === 'filter_unseen' && staticInputs?.stream === stream,
  );
  return step && textList(step.staticInputs?.changesIn);
}

/** Several things may have one name. In the order in which they were first met, the later ones are numbered. */
const numbered = (name: string, place: number): string => (place === 0 ? name : `${name} (${place + 1})`);

interface Known {
  fields: Fields;
  /** It stands in the list that is looked through. */
  isMet?: true;
}

interface Stream {
  workspaceId: string;
  stream: string;
}

function findNamesakes({ workspaceId, stream }: Stream, names: readonly string[]): Map<string, Known[]> {
  const known = new Map(names.map((name): [string, Known[]] => [name, []]));
  let open = [...known.keys()];
  for (let place = 0; open.length > 0; place++) {
    const seen = findSeen(
      workspaceId,
      stream,
      open.map((name) => numbered(name, place)),
    );
    open = open.filter((name) => {
      const fields = seen.get(numbered(name, place));
      if (fields) known.get(name)?.push({ fields });
      return fields !== undefined;
    });
  }
  return known;
}

interface Watch extends Stream {
  keyField: string;
  nameOf: (item: unknown) => string;
  /** The fields whose change counts. */
  watched: readonly string[];
}

/** The items that are new, and those that say something else than before, with their earlier values. */
export function findNewOrChanged(items: readonly Fields[], watch: Watch): Fields[] {
  const { keyField, nameOf, watched } = watch;
  const namesakes = findNamesakes(watch, items.map(nameOf).filter(Boolean));
  const knownOf = (item: Fields): Known[] => namesakes.get(nameOf(item)) ?? [];
  const isAlike = (known: Known, item: Fields, fields = Object.keys(item)): boolean =>
    !earlierValues(
      known.fields,
      item,
      fields.filter((field) => field !== keyField),
    );

  // First of all, so that a page in another order has not changed.
  const rest = items.filter((item) => {
    const same = knownOf(item).find((known) => !known.isMet && isAlike(known, item, [...watched]));
    if (same) same.isMet = true;
    return !same;
  });
  return rest.flatMap((item) => {
    if (!nameOf(item)) return [item];
    const known = knownOf(item);
    // A page may show the same thing twice.
    if (known.some((other) => other.isMet && isAlike(other, item))) return [];
    const others = known.filter(({ isMet }) => !isMet);
    const unwatched = Object.keys(item).filter((field) => !watched.includes(field));
    const earlier = others.find((other) => isAlike(other, item, unwatched)) ?? others[0];
    const before = earlier && earlierValues(earlier.fields, item, watched);
    const place = earlier ? known.indexOf(earlier) : known.length;
    known[place] = { fields: item, isMet: true };
    return [
      { ...item, ...(place > 0 && { [keyField]: numbered(nameOf(item), place) }), ...(before && { before }) },
    ];
  });
}
