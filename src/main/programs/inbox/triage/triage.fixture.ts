import { answerAboutInbox } from '#tests/support/standIns/offline/inbox.ts';
import type { InboxModelCall, InboxModelReply } from './modelCalls.ts';

export const replyOf = (answer: string | object): InboxModelReply => ({
  text: typeof answer === 'string' ? answer : JSON.stringify(answer),
  inputTokens: 1000,
  outputTokens: 500,
  truncated: false,
});

/** Sorts, and fills in topics and next steps, as the offline model does, without the gateway. */
export const sensibleCall: InboxModelCall = async ({ user }) =>
  replyOf(answerAboutInbox({ prompt: user }) ?? '');
