/*
 * Plays the model for the agents of the quarter. It recognises the work by its task sentence in
 * the conversation, derives from the work which mail calls are due, and compares them with the
 * results already there. The answer is the next call, or a closing sentence once nothing is left
 * to try. Nothing is remembered between requests, so a conversation taken up again after a restart
 * goes on from what it holds.
 */
import { answerFriendly } from '#tests/support/standIns/friendlyAnswer.ts';
import type { ModelRequest, Part } from '#tests/support/standIns/modelStandIns.ts';
import { listOf } from '#tests/support/standIns/protocol.ts';
import { JOBS, nameOf, OWNERS, taskOf, WORKFLOWS, type Work } from './works.ts';

/** Knows only its conversation, and makes whichever call has no result there yet. */
export function playAgent(request: ModelRequest): Part[] {
  const { body, tools } = request;
  const said = JSON.stringify(body.messages);
  const work = [...WORKFLOWS, ...JOBS].find((each) => said.includes(taskOf(each)));
  if (!work || tools.length === 0) return answerFriendly(request);
  const results = resultsIn(body);
  // With no result yet, `every` holds on the empty list and the call is made. One refusal leads to
  // a second try, a second refusal or one success ends it. `find` takes the first, so the search
  // is settled before the mail is sent.
  const next = callsFor(work).find(({ name }) => {
    const tries = results.filter((result) => result.name === name);
    return tries.every(({ isRefused }) => isRefused) && tries.length < TRIES;
  });
  if (next) return [{ calls: [next] }];
  const missing = callsFor(work).filter(({ name }) =>
    results.every((each) => each.name !== name || each.isRefused),
  );
  return [
    missing.length > 0 ? `${nameOf(work)} could not be finished.` : `All is well with ${nameOf(work)}.`,
  ];
}

/** An agent does not give up at the first failure. */
const TRIES = 2;

/**
 * Pairs each call with the block that carries its id, and drops calls without a result. The word
 * "error" anywhere in the result, in upper or lower case, counts as a refusal.
 */
function resultsIn({ messages }: ModelRequest['body']): { name: string; isRefused: boolean }[] {
  const blocks = listOf(messages).flatMap(({ content }) => listOf(content));
  return blocks.flatMap(({ type, id, name }) => {
    const result = type === 'tool_use' && blocks.find((block) => block.tool_use_id === id);
    if (!result) return [];
    return { name: String(name), isRefused: /error/i.test(JSON.stringify(result.content)) };
  });
}

function callsFor(work: Work): { name: string; input: object }[] {
  const { reads, sends } = work;
  // Such work makes no mail call, so its first answer already says that all is well.
  if (!reads || reads === 'books') return [];
  const mail = { to: OWNERS[reads], subject: nameOf(work), body: 'All is well.' };
  return [
    { name: `mcp_${reads}_gmail_search`, input: { query: 'in:inbox', maxResults: 5 } },
    ...(sends ? [{ name: `mcp_${reads}_gmail_send`, input: mail }] : []),
  ];
}
