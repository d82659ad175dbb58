import { diffWords } from 'diff';
import { and, asc, eq, gt, min, ne } from 'drizzle-orm';
import { entityVersions, getDb, playbooks, rowCount, timestamp } from '#main/db/index.ts';
import { generateId } from '#shared/ids.ts';
import { oneLine } from '#shared/oneLine.ts';

// A workflow goes on for years in the words in which it was set up. What the owner has told since holds over them, and
// what he has changed in them himself holds over what he had told before.

type PlaybookRow = typeof playbooks.$inferSelect;

const KIND = 'playbook';

/** What tells an agent how the work is done. */
export const wordsOf = ({
  description,
  instructions,
  steps,
}: Pick<PlaybookRow, 'description' | 'instructions' | 'steps'>): string =>
  [
    instructions ?? description,
    ...(steps ?? []).map((step) =>
      [step.name, step.instructions || step.description].filter(Boolean).join(': '),
    ),
  ].join('\n');

const isOf = (id: string) => and(eq(entityVersions.entityType, KIND), eq(entityVersions.entityId, id));

/** Stands beside what the owner has changed. What a run changes by itself is nobody's word. */
const BY_OWNER = 'by the owner';
const isByOwner = eq(entityVersions.changeSummary, BY_OWNER);

/** Called with each change of a workflow: keeps how it read before. */
export function keepWording(before: PlaybookRow, after: PlaybookRow, byOwner: boolean): void {
  const snapshot = wordsOf(before);
  if (snapshot === wordsOf(after)) return;
  getDb()
    .insert(entityVersions)
    .values({
      id: generateId(),
      entityType: KIND,
      entityId: before.id,
      version: before.version,
      snapshot,
      changeSummary: byOwner ? BY_OWNER : null,
      createdAt: timestamp(),
    })
    .run();
}

export function forgetWordings(id: string): void {
  getDb().delete(entityVersions).where(isOf(id)).run();
}

/** A stretch of a text that was changed, with the words around it: "5" alone says nothing. */
interface Passage {
  words: string;
  /** What is there no more, where nothing has taken its place. */
  takenOut?: string;
}

export interface Wording {
  /** When it was first written, also where this is a copy. */
  writtenAt: string;
  /** What the owner has changed in it, the oldest first. */
  changes: { at: string; passages: Passage[] }[];
}

/** Undefined when there is no such workflow. */
export function wordingOf(id: string): Wording | undefined {
  const db = getDb();
  const playbook = db.select().from(playbooks).where(eq(playbooks.id, id)).get();
  if (!playbook) return undefined;
  const versions = db
    .select()
    .from(entityVersions)
    .where(isOf(id))
    .orderBy(asc(entityVersions.version))
    .all();
  const texts = [...versions.map(({ snapshot }) => snapshot), wordsOf(playbook)];
  const { workspaceId, instructions, createdAt } = playbooks;
  const sameWords = and(eq(workspaceId, playbook.workspaceId), eq(instructions, texts[0] || playbook.id));
  const original = db
    .select({ at: min(createdAt) })
    .from(playbooks)
    .where(sameWords)
    .get()?.at;
  return {
    writtenAt: original && original < playbook.createdAt ? original : playbook.createdAt,
    changes: versions.flatMap(({ createdAt: at, snapshot, changeSummary }, index) =>
      changeSummary === BY_OWNER ? { at, passages: changedPassages(snapshot, texts[index + 1] ?? '') } : [],
    ),
  };
}

/** How a workflow reads now, where the owner has changed its words since then. */
export function rewordedSince(id: string, since: string): string | undefined {
  const changed = and(isOf(id), isByOwner, gt(entityVersions.createdAt, since));
  const playbook = getDb().select().from(playbooks).where(eq(playbooks.id, id)).get();
  return playbook && rowCount(entityVersions, changed) > 0 ? wordsOf(playbook) : undefined;
}

const MOST_CHANGED = 20;

/** The workflows in whose words the owner has changed something since then. */
export const changedSince = (workspaceId: string, since: string): { id: string; name: string }[] =>
  getDb()
    .selectDistinct({ id: playbooks.id, name: playbooks.name })
    .from(playbooks)
    .innerJoin(entityVersions, eq(entityVersions.entityId, playbooks.id))
    .where(
      and(
        eq(playbooks.workspaceId, workspaceId),
        ne(playbooks.status, 'archived'),
        eq(entityVersions.entityType, KIND),
        isByOwner,
        gt(entityVersions.createdAt, since),
      ),
    )
    .limit(MOST_CHANGED)
    .all();

/** So many words on each side show what a new one is about. */
const WORDS_AROUND = 4;

function changedPassages(before: string, after: string): Passage[] {
  const all = diffWords(before, after);
  const parts = all.filter(({ removed }, index) => !removed || !all[index + 1]?.added);
  return parts.flatMap(({ added, removed, value }, index) => {
    if (!(added || removed) || !/[^\s\p{P}]/u.test(value)) return [];
    const lead = (parts[index - 1]?.value ?? '').split(/(?<=\s)/).slice(-WORDS_AROUND);
    const rest = (parts[index + 1]?.value ?? '').split(/(?<=\s)/).slice(0, WORDS_AROUND);
    const words = oneLine([...lead, value, ...rest].join(''));
    return removed
      ? { words, takenOut: oneLine(value).replaceAll(/^[\s\p{P}]+|[\s\p{P}]+$/gu, '') }
      : { words };
  });
}
