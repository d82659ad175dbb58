/*
 * Stores one profile per workspace and mirrors its text into a knowledge document. A save merges
 * the input with the stored row, then writes the document and the row in one transaction, the
 * document first because the row holds its id. Once that is committed, the preferences are tracked
 * and, if the input brought text, the memory profile is refreshed without the caller waiting for
 * its generation. Both row and document are checked for their workspace before anything is
 * overwritten.
 */
import { eq } from 'drizzle-orm';
import { track } from '#main/analytics/index.ts';
import { getDb, timestamp, userProfile } from '#main/db/index.ts';
import { normalizeKnowledgeContent, ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { oneLine } from '#shared/oneLine.ts';
import { isCustomPriority } from '#shared/priorities.ts';
import type { UserProfileUpsert } from '#shared/schemas/userProfile.ts';
import { USER_PROFILE_DOC_ID } from '#shared/seededDocuments.ts';
import { DEFAULT_WORKSPACE_ID } from '#shared/workspace.ts';
import {
  addKnowledgeDoc,
  getKnowledgeDoc,
  keepOwnersText,
  writeKnowledgeDocContent,
} from '../docs/docStore.ts';
import { projectKnowledgeContent } from '../docs/docText.ts';
import { isSameContent } from '../docs/storedContent.ts';
import { generateMemoryProfile, seedMemoryProfileIfEmpty } from './memoryProfile.ts';

const log = createLogger('user-profile');

const USER_PROFILE_DOC_TITLE = 'About you';
const INVITATION =
  '_Tell Tavrin about yourself so it can tailor its work — add your role, company, priorities, and how you like to work._';

export type UserProfile = typeof userProfile.$inferSelect;

export function getUserProfile(workspaceId: string): UserProfile | null {
  const row = getDb().select().from(userProfile).where(eq(userProfile.id, workspaceId)).get();
  // Rows are saved with `id` equal to `workspaceId`. One where they differ belongs to another
  // workspace, so it is refused and not returned.
  if (row && row.workspaceId !== workspaceId) {
    throw new ServiceError('PRECONDITION_FAILED', 'Profile ownership requires project repair');
  }
  return row ?? null;
}

/**
 * Null, empty and blank text all become the invitation, so a change from null to ' ' does not
 * count as new words.
 */
const wordsOf = (profileText: string | null | undefined): string => profileText?.trim() || INVITATION;

const profileDocBlockNote = (words: string): string => normalizeKnowledgeContent(`# About you\n\n${words}\n`);

const workspaceOfDoc = (id: string): string | undefined => getKnowledgeDoc(id)?.workspaceId;

function profileDocId(workspaceId: string, linkedId: string | null): string {
  // A linked document keeps its id as long as it exists, even under another workspace;
  // `syncProfileDoc` then refuses it. If it is gone, the id is worked out afresh.
  if (linkedId && workspaceOfDoc(linkedId) !== undefined) return linkedId;
  // A plain id that no document has counts as free. If another workspace holds it, the default
  // workspace falls back to the suffixed form, as in `user-profile-default:default`.
  const mayTakePlainId =
    workspaceId === DEFAULT_WORKSPACE_ID &&
    (workspaceOfDoc(USER_PROFILE_DOC_ID) ?? workspaceId) === workspaceId;
  return mayTakePlainId ? USER_PROFILE_DOC_ID : `${USER_PROFILE_DOC_ID}:${encodeURIComponent(workspaceId)}`;
}

/** Whether a document only invites the owner to write in it. */
export function isProfileInvitation(id: string): boolean {
  const doc = id.startsWith(USER_PROFILE_DOC_ID) ? getKnowledgeDoc(id) : undefined;
  // The projected text starts with the heading, so that is cut off before comparing. A missing
  // document leaves `words` undefined, which makes the answer false.
  const words = doc && oneLine(projectKnowledgeContent(doc)).replace(`${USER_PROFILE_DOC_TITLE} `, '');
  return words === INVITATION.replaceAll('_', '');
}

/**
 * Writes the document in which every agent reads the owner's words, when those are new. Answers its id. The document
 * invites the owner to write in it, so what they wrote there is not lost.
 */
function syncProfileDoc(workspaceId: string, profileText: string | null, stored: UserProfile | null): string {
  const id = profileDocId(workspaceId, stored?.knowledgeDocId ?? null);
  const doc = getKnowledgeDoc(id);
  // This has to come before any write, since the id alone does not prove whose document it is.
  if (doc && doc.workspaceId !== workspaceId) {
    throw new ServiceError('PRECONDITION_FAILED', 'Profile document ownership requires project repair');
  }
  // Both sides go through `wordsOf`, so a save that changes just the role, or the spaces around
  // the text, does not touch the document.
  const [words, before] = [wordsOf(profileText), wordsOf(stored?.profileText)];
  const content = profileDocBlockNote(words);
  if (!doc) {
    addKnowledgeDoc({
      id,
      workspaceId,
      content,
      title: USER_PROFILE_DOC_TITLE,
      folder: 'Context',
      activationMode: 'always',
    });
  } else if (words !== before) {
    // Rebuilds what the last save must have put there. If the document differs from it, the owner
    // has edited it, and their version is kept under a new id before the content is replaced.
    const asWritten = { content: profileDocBlockNote(before), contentFormat: 'blocknote' };
    // By such an id a document is known not to leave this computer with the workspace's setup.
    if (!isSameContent(doc, asWritten)) keepOwnersText(doc, `${USER_PROFILE_DOC_ID}:${generateId()}`);
    writeKnowledgeDocContent(getDb(), id, { content });
  }
  return id;
}

export function upsertUserProfile(input: UserProfileUpsert): UserProfile {
  const { workspaceId } = input;
  if (!workspaceId) throw new ServiceError('BAD_REQUEST', 'Project scope is required');
  const stored = getUserProfile(workspaceId);
  // These defaults apply to undefined alone: leaving a field out keeps the stored value, null
  // clears it.
  const {
    role = stored?.role ?? null,
    company = stored?.company ?? null,
    profileText = stored?.profileText ?? null,
  } = input;
  // Here null keeps the stored value as well; an empty list is what clears the priorities.
  const priorities = input.priorities ?? stored?.priorities ?? [];
  const connectedSources = input.connectedSources ?? stored?.connectedSources ?? {};
  const now = timestamp();
  const saved = getDb().transaction(() => {
    const knowledgeDocId = syncProfileDoc(workspaceId, profileText, stored);
    const fields = {
      role,
      company,
      profileText,
      priorities,
      connectedSources,
      knowledgeDocId,
      updatedAt: now,
    };
    // `createdAt` is given to the insert but is not among the updated fields, so it survives later
    // saves.
    return getDb()
      .insert(userProfile)
      .values({ ...fields, id: workspaceId, workspaceId, createdAt: now })
      .onConflictDoUpdate({ target: userProfile.id, set: fields })
      .returning()
      .get();
  });
  log.info({ workspaceId, role, priorities: priorities.length }, 'user profile upserted');
  trackPreferences(saved);
  // Looks at the input and not at the merged text, so saving a role alone does not set off a new
  // generation.
  if (input.profileText?.trim()) refreshMemoryProfile(workspaceId, input.profileText);
  return saved;
}

/** The priorities that the owner wrote are only counted. */
function trackPreferences({ role, priorities, connectedSources }: UserProfile): void {
  // With `custom:Sell the shop` and `bids`, the event carries the id `bids`, a count of 2 and a
  // custom count of 1.
  const fromCatalog = priorities.filter((id) => !isCustomPriority(id));
  track('onboarding', 'onboarding.preferences', {
    role,
    priority_ids: fromCatalog,
    priority_count: priorities.length,
    custom_priority_count: priorities.length - fromCatalog.length,
    connected_sources: Object.keys(connectedSources).filter((name) => connectedSources[name]),
  });
}

function refreshMemoryProfile(workspaceId: string, profileText: string): void {
  try {
    seedMemoryProfileIfEmpty(workspaceId, profileText);
  } catch (err) {
    log.warn({ err, workspaceId }, 'memory profile seed after profile upsert failed (non-fatal)');
  }
  // Runs even when the seeding failed. It is not awaited, so its rejection has to be caught here,
  // or it would go unhandled.
  generateMemoryProfile(workspaceId).catch((err: unknown) =>
    log.warn({ err, workspaceId }, 'memory profile regen after profile upsert failed (non-fatal)'),
  );
}
