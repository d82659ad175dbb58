import type { ModelRequest, Part } from '../modelStandIns.ts';
import { listOf, textOf } from '../protocol.ts';

const RULES = new Map([
  ['Whoever waits longest', 'Begin with whoever has waited longest.'],
  ['The largest amounts', 'Begin with the largest amounts.'],
  ['The nearest deadlines', 'Begin with the nearest deadlines.'],
]);

const FIRST_CARD = {
  source: { kind: 'provided', reference: 'first-look', label: 'First look', excerpt: 'List what is open' },
  workType: 'decision',
  title: 'Harbour Café waits for an answer',
  finding: 'They asked on Monday when their shop sign will be ready. Nothing else is open.',
};

const call = (name: string, input: Record<string, unknown>): Part => ({ calls: [{ name, input }] });

function proposeSettings({ body }: ModelRequest, asked: string): Part {
  const ownerSaid = listOf(body.messages ?? body.input ?? body.contents)
    .filter(({ role }) => role === 'user')
    .map(({ content, parts }) => textOf(content ?? parts))
    .join('\n');
  const rule = [...RULES].find(([answer]) => ownerSaid.includes(answer))?.[1];
  return call('propose_room_settings', {
    ...(asked.includes('- goal: none yet') && { goal: 'Nothing that needs me is missed.' }),
    rules: [rule ?? 'Tell me first what cannot wait.', 'Never send anything without asking me.'],
    ...(asked.includes('(can be set to every') && { checks: { mode: 'interval', intervalMinutes: 30 } }),
    ...(asked.includes('available after setup: yes') && { firstPass: true }),
  });
}

/** A new room's lead: a question, the account if one is needed, the settings, and then the first work. */
export function answerAsInterviewer(
  request: ModelRequest,
  said: string,
  results: readonly string[],
): Part[] | undefined {
  const { tools, body } = request;
  const hasCalled = results.length > 0;
  if (!tools.includes('ask_setup_question')) {
    if (!tools.includes('publish_room_result') || !said.includes('and prepare the most urgent answer'))
      return undefined;
    return [hasCalled ? 'One thing is open. It is on a card.' : call('publish_room_result', FIRST_CARD)];
  }
  const asked = JSON.stringify(body);
  if (asked.includes('## Setup is over'))
    return ['All set. I am starting on the first work, and what needs you will arrive here as a card.'];
  if (said.includes('The owner opened this room')) {
    const question = { question: 'What should I look at first?', options: [...RULES.keys()] };
    return [
      hasCalled
        ? 'Hello, I look after this room. One question, and we are nearly there.'
        : call('ask_setup_question', question),
    ];
  }
  if (asked.includes('- source: open (') && !asked.includes('- room: rfp')) {
    const reason = 'I read what comes in there, and send nothing without you.';
    return [
      hasCalled
        ? 'Thank you. Next I need the account that I work from.'
        : call('request_room_connection', { reason }),
    ];
  }
  return [
    hasCalled
      ? 'Here is what I suggest. Nothing is saved until you choose Looks good.'
      : proposeSettings(request, asked),
  ];
}
