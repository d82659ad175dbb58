/** Once the owner has answered what a draft asked, the model that asked writes the reply. */
import { callLLMForTextAndUsage, computeCost, modelForDrafts, withinBudget } from '#main/models/index.ts';
import type { ProgramModule } from '#main/rooms/definitions/index.ts';
import {
  resultStatus,
  unansweredQuestions,
  type CardQuestion,
  type RoomResult,
} from '#shared/rooms/index.ts';
import { activeMailbox } from '../ledger/mailboxes.ts';
import { readDraftAnswer } from './draftPrompt.ts';
import { draftQuestion, ownerMaterial } from './draftQuestion.ts';
import { draftedCard } from './drafts.ts';
import { knownOfMail, mailWords } from './knownOfMail.ts';

const TIMEOUT_MS = 120_000;

/**
 * The set compares objects by identity, so this relies on unansweredQuestions returning the very
 * objects of card.missing, not copies.
 */
function answeredQuestions(card: RoomResult): CardQuestion[] {
  const open = new Set(unansweredQuestions(card));
  return card.missing.filter((question) => !open.has(question));
}

/** In the words that the owner has picked. */
function answerTo({ key, label, options }: CardQuestion, { values }: RoomResult) {
  // For an option with value 'fri' and label 'Friday', a stored 'fri' is told to the model as
  // 'Friday'. Text that matches no option goes as typed, trimmed.
  const said = values[key]?.trim() ?? '';
  return { question: label, answer: options?.find(({ value }) => value === said)?.label ?? said };
}

export const answeredInboxReply: NonNullable<ProgramModule['answeredReply']> = {
  // The draft must belong to the mail that the card shows now. Once a card has passed to a newer
  // mail, the questions asked about the old one no longer qualify.
  isFor: (card) =>
    card.workType === 'draft' &&
    card.gmail !== undefined &&
    card.draftFor === card.gmail.messageId &&
    answeredQuestions(card).length > 0,

  async write({ workspaceId, card, signal }) {
    const { gmail } = card;
    const mailbox = activeMailbox(workspaceId);
    // Both refusals come before the model call, so neither costs anything.
    if (!mailbox || !gmail) throw new Error('Connect the inbox first, or write this reply on the card.');
    if (!withinBudget(workspaceId)) throw new Error('The monthly budget is used up. Raise it in Settings.');

    const owner = ownerMaterial(workspaceId);
    // Fixed before the waiting starts; the same list supplies the answers for the prompt, the keys
    // already taken and the questions that may stay on the card.
    const answered = answeredQuestions(card);
    const answers = answered.map((question) => answerTo(question, card));
    const model = modelForDrafts(workspaceId, 'inbox_draft');
    const known = await knownOfMail(workspaceId, [mailWords(gmail)], Object.values(owner));
    const { system, user, maxTokens } = draftQuestion(mailbox, gmail, owner, { known, answers });
    const options = { workspaceId, maxTokens, signal, timeoutMs: TIMEOUT_MS, usageType: 'run_agent' };
    const { text, usage, stopReason } = await callLLMForTextAndUsage(model, system, user, options);
    // Keeps a new question from reusing an answered key: with q1 taken, the next becomes q2.
    const taken = answered.map(({ key }) => key);
    // A reply cut off at the token limit is dropped unread, since even a readable part could lack
    // its end.
    const answer = stopReason === 'max_tokens' ? null : readDraftAnswer(text, taken);
    // Nothing has been changed at this point, so the card keeps its questions and answers for
    // another try.
    if (!answer) throw new Error('The reply could not be written. Try again, or write it on the card.');

    // While another question is open, the answers stay beside it.
    const missing = answer.missing.length > 0 ? [...answered, ...answer.missing] : [];
    // The new text has not been seen by the owner, so an earlier review does not carry over.
    const change = { ...draftedCard(card, { ...answer, missing }, owner), reviewed: false };
    // The change is handed back, not stored here. Its status is worked out from the card with the
    // change laid over it, so that it follows the new draft and questions and not the old ones.
    return {
      change: { ...change, status: resultStatus({ ...card, ...change }) },
      costUsd: computeCost(model, usage.inputTokens, usage.outputTokens),
    };
  },
};
