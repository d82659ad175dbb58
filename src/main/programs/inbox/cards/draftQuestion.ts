/** The question to a model for one reply, with what the owner has written for the room. */
import { ownersName } from '#main/connections/index.ts';
import { getKnowledgeDoc, knowledgeDocText } from '#main/knowledge/index.ts';
import { readRoomExtras, renderProgramKnowledge } from '#main/rooms/workspace/index.ts';
import type { GmailSnapshot } from '#shared/email/gmailSnapshot.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import type { InboxMailbox, InboxRow } from '../ledger/rows.ts';
import { buildInboxDraftSystemPrompt, buildInboxDraftUserPrompt, type DraftInput } from './draftPrompt.ts';

/**
 * Applies to the rules only, after trimming. The knowledge is not cut here.
 */
const RULES_CHARS = 3000;
/**
 * Covers reply, questions and JSON together. draftRow discards an answer that is marked as
 * truncated.
 */
const MAX_OUTPUT_TOKENS = 2000;

export type OwnerMaterial = Pick<DraftInput, 'rules' | 'knowledge'>;

/**
 * Without a guideline document the rules are empty, and buildInboxDraftUserPrompt then says so to
 * the model. runInboxDrafts reads this once, so that all replies of a pass follow the same rules.
 */
export function ownerMaterial(workspaceId: string): OwnerMaterial {
  const { guidelineDocId } = readRoomExtras(workspaceId, INBOX_PROGRAM_ID);
  const rules = guidelineDocId ? getKnowledgeDoc(guidelineDocId) : undefined;
  return {
    rules: rules ? knowledgeDocText(rules).trim().slice(0, RULES_CHARS) : '',
    knowledge:
      renderProgramKnowledge(workspaceId, INBOX_PROGRAM_ID, guidelineDocId ? [guidelineDocId] : []) ?? '',
  };
}

interface More extends Pick<DraftInput, 'known' | 'earlierMail' | 'answers'> {
  row?: InboxRow | undefined;
  /** The model may answer with words to search the owner's mail for. */
  canSearch?: boolean | undefined;
}

export function draftQuestion(
  mailbox: InboxMailbox,
  gmail: GmailSnapshot,
  owner: OwnerMaterial,
  { row, canSearch, ...more }: More,
) {
  const { fromName, fromAddress } = gmail.facts;
  // The name is used only together with an address. Without an address in the mail the row's is
  // taken, and failing that null. `||` at the body lets an empty one fall back to the row's
  // excerpt, where `??` would keep it empty.
  const email = {
    from:
      fromName && fromAddress ? `${fromName} <${fromAddress}>` : (fromAddress ?? row?.senderAddress ?? null),
    subject: gmail.subject,
    date: gmail.date,
    attachments: gmail.attachments.map(({ filename }) => filename),
    text: gmail.body || (row?.excerpt ?? ''),
  };
  // `more` is spread as it came, so an `earlierMail` of null stays distinct from one that was
  // never given.
  return {
    system: buildInboxDraftSystemPrompt({ account: mailbox.account, name: ownersName(), canSearch }),
    user: buildInboxDraftUserPrompt({ ...email, ...owner, ...more }, new Date()),
    maxTokens: MAX_OUTPUT_TOKENS,
  };
}
