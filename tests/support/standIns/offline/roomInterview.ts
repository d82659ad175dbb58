/*
 * Plays the lead of a room, with no state of its own: what it does next follows from the tools on
 * offer, the words of the request and whether a result is there yet. While ask_setup_question is
 * on offer it leads through the setup, from the question over the account to the settings. Without
 * that tool it proposes what the company sells, or publishes the card of the first task. Anything
 * else gives undefined.
 */
import type { ModelRequest, Part } from '../modelStandIns.ts';
import { listOf, textOf } from '../protocol.ts';

/**
 * The keys are offered as the choices of the first question and later looked for in the owner's
 * messages, so both uses need the same wording.
 */
const RULES = new Map([
  ['Whoever waits longest', 'Begin with whoever has waited longest.'],
  ['The largest amounts', 'Begin with the largest amounts.'],
  ['The nearest deadlines', 'Begin with the nearest deadlines.'],
]);

/** The room's own job asks for it. The owner's messages come with the same words, among the room's jobs. */
const isFirstTask = (said: string): boolean =>
  said.includes('and prepare the most urgent answer') && !said.includes("The prompt is the owner's message");

const FIRST_CARD = {
  source: { kind: 'provided', reference: 'first-look', label: 'First look', excerpt: 'List what is open' },
  workType: 'decision',
  title: 'Harbour Café waits for an answer',
  finding: 'They asked on Monday when their shop sign will be ready. Nothing else is open.',
};

const SUGGESTION = 'Here is what I suggest. Nothing is saved until you choose Looks good.';

const call = (name: string, input: Record<string, unknown>): Part => ({ calls: [{ name, input }] });

/** What the owner has just said that they sell, while the room for bids does not know it. */
function companyIn(asked: string, said: string): { products: string } | undefined {
  // Takes only the first line below the Prompt heading.
  const typed = /\n## Prompt\n(.*)/.exec(said)?.[1]?.trim();
  if (!typed || !asked.includes('- room: rfp') || !asked.includes('- what you sell: none yet'))
    return undefined;
  // A card takes 15 characters or more.
  return { products: typed.length < 15 ? `The company sells ${typed}` : typed };
}

function proposeSettings({ body }: ModelRequest, asked: string, said: string): Part {
  // The messages stand under one of three names, and their text under content or parts, depending
  // on the form of the request. Only the user's messages are searched, because the question itself
  // holds all three answers and would match the first rule whatever was chosen.
  const ownerSaid = listOf(body.messages ?? body.input ?? body.contents)
    .filter(({ role }) => role === 'user')
    .map(({ content, parts }) => textOf(content ?? parts))
    .join('\n');
  const rule = [...RULES].find(([answer]) => ownerSaid.includes(answer))?.[1];
  // Spreading false adds nothing, so a goal, a schedule and a first pass are proposed only when
  // the room's text calls for them.
  return call('propose_room_settings', {
    ...(asked.includes('- goal: none yet') && { goal: 'Nothing that needs me is missed.' }),
    rules: [rule ?? 'Tell me first what cannot wait.', 'Never send anything without asking me.'],
    ...(asked.includes('(can be set to every') && { checks: { mode: 'interval', intervalMinutes: 30 } }),
    ...(asked.includes('available after setup: yes') && { firstPass: true }),
    company: companyIn(asked, said),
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
  // A card ends the turn, unless something was wrong with it.
  const withCard = (words: string, card: Part): Part[] => (hasCalled ? [words] : [words, card]);
  // JSON escapes quotes and line breaks, so the phrases that are looked for in this text must have
  // neither.
  const asked = JSON.stringify(body);
  if (!tools.includes('ask_setup_question')) {
    const company = tools.includes('propose_room_settings') && companyIn(asked, said);
    // “We sell shop signs” is taken as an answer about the company, while “What is open?” is not
    // and goes on to the next check.
    if (company && /^(?:we|i) (?:sell|make|offer|install|do)\b/i.test(company.products))
      return withCard(SUGGESTION, call('propose_room_settings', { company, firstPass: true }));
    if (!tools.includes('publish_room_result') || !isFirstTask(said)) return undefined;
    return [hasCalled ? 'One thing is open. It is on a card.' : call('publish_room_result', FIRST_CARD)];
  }
  const isForBids = asked.includes('- room: rfp');
  if (asked.includes('## Setup is over'))
    return ['All set. I am starting on the first work, and what needs you will arrive here as a card.'];
  // This looks at what was just said and not at the whole request, so that the question belongs to
  // the opening turn alone.
  if (said.includes('The owner opened this room')) {
    const question = isForBids
      ? { question: 'What does your company sell, and to whom?' }
      : { question: 'What should I look at first?', options: [...RULES.keys()] };
    const hello = 'Hello, I look after this room. One question, and we are nearly there.';
    return withCard(hello, call('ask_setup_question', question));
  }
  // The room for bids goes on to its settings without an account. Other rooms stop here for as
  // long as their source is open.
  if (asked.includes('- source: open (') && !isForBids) {
    const reason = 'I read what comes in there, and send nothing without you.';
    const next = 'Thank you. Next I need the account that I work from.';
    return withCard(next, call('request_room_connection', { reason }));
  }
  return withCard(SUGGESTION, proposeSettings(request, asked, said));
}
