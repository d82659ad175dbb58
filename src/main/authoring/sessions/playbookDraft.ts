import { eq } from 'drizzle-orm';
import { authoringSessions, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { PlaybookDraftSchema, type PlaybookDraft } from '#shared/schemas/playbookDraft.ts';
import { PROMOTED_PLAYBOOK_NAME_MAX_LEN } from '#shared/schemas/playbookTitle.ts';
import { sessionNotFound, updateSessionRow } from './sessionRows.ts';

const log = createLogger('authoring-sessions');

const MAX_INSTRUCTION_CHARS = 50_000;

/** Throws the issues of a draft that is none. */
export function setPlaybookDraft(id: string, draft: PlaybookDraft | null | undefined): void {
  updateSessionRow(getDb(), id, { playbookDraftJson: draft ? PlaybookDraftSchema.parse(draft) : null });
}

/**
 * What an edit of the draft starts from: every stored member that is valid by itself, over a minimal draft
 * made of its title and goal. The members may still contradict each other, so the edited whole has to be validated.
 */
export function readDraftForEditing(id: string): PlaybookDraft {
  const row = getDb()
    .select({ stored: authoringSessions.playbookDraftJson, intent: authoringSessions.intentJson })
    .from(authoringSessions)
    .where(eq(authoringSessions.id, id))
    .get();
  if (!row) throw sessionNotFound(id);
  const { objective, raw, playbookDisplayTitle } = row.intent;
  const goal = textOf(objective || raw) ?? 'Playbook';
  const kept = Object.entries(PlaybookDraftSchema.shape).flatMap(([member, schema]) => {
    const { data } = schema.safeParse(row.stored?.[member]);
    return data === undefined ? [] : [[member, data]];
  });
  return {
    name: textOf(playbookDisplayTitle) ?? goal.slice(0, PROMOTED_PLAYBOOK_NAME_MAX_LEN),
    description: '',
    instructions: goal.slice(0, MAX_INSTRUCTION_CHARS),
    ...(Object.fromEntries(kept) as Partial<PlaybookDraft>),
  };
}

/** What a planner shows of a playbook's result while the playbook is written. */
export interface OutputPreview {
  format: string;
  destination: string;
  description: string;
  skeletonContent: string;
}

/** Fills what the draft does not say of its result yet. Fails when the session is gone. */
export function mergePlaybookDraftOutputPreview(id: string, preview: OutputPreview): void {
  const { format, destination, description, skeletonContent } = preview;
  const draft = readDraftForEditing(id);
  const merged = PlaybookDraftSchema.safeParse({
    ...draft,
    finalOutput: { ...draft.finalOutput, format, destination, description },
    sampleOutput: draft.sampleOutput?.trim() ? draft.sampleOutput : skeletonContent,
  });
  if (merged.success) return setPlaybookDraft(id, merged.data);
  log.warn(
    { sessionId: id, issues: merged.error.issues.slice(0, 3) },
    'mergePlaybookDraftOutputPreview: draft failed validation after merge — skipping persist',
  );
}
