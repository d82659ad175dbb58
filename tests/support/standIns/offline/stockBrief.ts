import { answerAsBriefed } from '#main/engine/briefedAgent.fixture.ts';
import type { ModelRequest, Part } from '../modelStandIns.ts';
import { listOf, textOf } from '../protocol.ts';

const input = {
  question: 'May I go ahead with the brief?',
  context: 'I will get the quotes, the ratings and the news, and save the brief as a document.',
  options: ['Approve', 'Not now'],
};

/** The stock pack's run, in Anthropic's form. An agent whose plan approval is "Ask me first" waits for the owner. */
export function answerAsStockAnalyst(request: ModelRequest): Part[] {
  const { body } = request;
  if (!textOf(body.system).includes('show the owner your plan and wait')) return answerAsBriefed(request);
  const [briefing, , decision, ...work] = listOf(body.messages);
  if (!decision) return ['Here is my plan.', { calls: [{ name: 'request_review', input }] }];
  if (!JSON.stringify(decision).includes('Approve')) return ['Understood, I have left the brief for now.'];
  return answerAsBriefed({ ...request, body: { ...body, messages: [briefing, ...work] } });
}
