/*
 * Makes up the answer to a model request without any provider, by asking a long row of scripted
 * answerers in a fixed order. Those that go by the prompt come first, and the first report found
 * is sent whole. After that `lastExchange` digs the owner's last words and the later tool results
 * out of the body, and the offered tools or those words choose the script. What nothing claims is
 * answered from memory or, failing that, by `plausibleText`.
 */
import type { ModelRequest, Part } from './modelStandIns.ts';
import { answerAsCompileAgent } from './offline/compileAgent.ts';
import { answerAsConcierge } from './offline/concierge.ts';
import { answerAboutExpense } from './offline/expenses.ts';
import { answerAboutHome } from './offline/homeRanking.ts';
import { answerAboutInbox } from './offline/inbox.ts';
import { answerAboutProposal } from './offline/proposals.ts';
import { answerWithAssessments } from './offline/rfpAssessments.ts';
import { answerWithSenderSummary } from './offline/senderSummary.ts';
import { answerWithDraft } from './offline/inboxDrafts.ts';
import { answerAboutKnowledge } from './offline/knowledge.ts';
import { answerAboutMemory } from './offline/memory.ts';
import {
  answerAboutDraft,
  answerAsFolderSummary,
  answerBuildNotice,
  isBuildNotice,
} from './offline/planner.ts';
import { answerFromMemory } from './offline/recall.ts';
import { answerAboutRelevance } from './offline/rerank.ts';
import { answerAsInterviewer } from './offline/roomInterview.ts';
import { answerAsRoomDesigner } from './offline/roomProposal.ts';
import { answerInRoomVoice } from './offline/roomVoice.ts';
import { answerAsPressedButton, answerWithButtons } from './offline/cardButtons.ts';
import { answerAsCollector } from './offline/rfpCollectors.ts';
import { answerAsRfpCoordinator } from './offline/rfpCoordinator.ts';
import { answerAboutRun } from './offline/runReports.ts';
import { answerAsReviewer } from './offline/sourceReview.ts';
import { answerAsStockAnalyst } from './offline/stockBrief.ts';
import { answerAboutWiki } from './offline/wiki.ts';
import { answerAsTailor } from './offline/tailoring.ts';
import { answerAsWriter } from './offline/writing.ts';
import { offlineScripts } from './offline/offlineScripts.ts';
import { listOf, textOf, withoutNotes, type Json } from './protocol.ts';

const openings = [
  'Good question.',
  'I had a look at this.',
  'Here is where things stand.',
  'That is quickly sorted.',
];

const bodies = [
  `There are three steps:

1. **Collect** what is already there, so that nothing is done twice.
2. **Sort** it by what it costs you to wait.
3. **Settle** the first one today. The others can follow this week.`,
  `Two things stand out. The first is on track and needs nothing from you. The second is waiting for an answer, and a short reminder would be enough to get it moving.`,
  `| What | When | Who |
| --- | --- | --- |
| First draft | Today | Me |
| Your changes | Tomorrow | You |
| Final version | Friday | Me |`,
];

const closing =
  'I am a stand-in for an AI provider: this answer was made up on this computer, and nothing was sent anywhere.';

/**
 * The seed wraps around the list, so any whole number from zero up will do. With an empty list the
 * remainder is NaN, nothing is found, and the empty string steps in.
 */
function pick(list: string[], seed: number): string {
  return list[seed % list.length] ?? '';
}

/** The owner's last words and the results of the calls since, in whichever vendor's form they come. */
function lastExchange({ messages, input, contents }: Json): { said: string; results: string[] } {
  // The walk goes from the newest message back, and `unshift` puts each older message's results in
  // front, so they end up in the order in which they were given.
  const results: string[] = [];
  for (const message of listOf(messages ?? input ?? contents).toReversed()) {
    const content = message.content ?? message.parts;
    // A result may be the message itself or a block in its content, depending on the vendor, so
    // both are put through the same test.
    const given = [message, ...listOf(content)].filter(
      ({ role, type, functionResponse }) =>
        role === 'tool' || type === 'tool_result' || type === 'function_call_output' || functionResponse,
    );
    results.unshift(...given.map((result) => JSON.stringify(result)));
    const said = message.role === 'user' ? withoutNotes(textOf(content)).trim() : '';
    // A user message without text of its own does not end the walk, and neither does one that
    // opens with a bracket, unless it is a build notice. Their results are still collected.
    if (said && (!said.startsWith('[') || isBuildNotice(said))) return { said, results };
  }
  // No words of the owner were found, so the results are those of the whole conversation.
  return { said: '', results };
}

function plausibleText(prompt: string): string {
  // The sum of the bytes makes the choice repeatable: the same prompt gets the same text each
  // time. “Hi” gives 72 + 105 = 177, hence opening 177 % 4 = 1 and body 177 % 3 = 0.
  const seed = Buffer.from(prompt).reduce((sum, byte) => sum + byte, 0);
  const subject = prompt.trim().split(/\s+/).slice(0, 12).join(' ');
  // A script without `brings` yields an empty list, which `flatMap` drops, so it works when typed
  // but is not advertised.
  const scripts = offlineScripts.flatMap(({ words, brings }) =>
    brings ? `- **${words}** for ${brings}` : [],
  );
  return [
    `${pick(openings, seed)} You wrote: “${subject}”.`,
    pick(bodies, seed),
    `${closing} To try more, type:`,
    scripts.join('\n'),
    'Or tell me a fact, such as “Our courier is Swiftpost”, and ask about it in a new chat.',
  ].join('\n\n');
}

/** An answer arrives in pieces. */
const lineByLine = (part: Part): Part[] =>
  typeof part === 'string' ? (part.match(/[^\n]+\n*|\n+/g) ?? []) : [part];

/** The script whose words the owner has typed, what is remembered of a question, or else a plausible answer. */
export function answerFriendly(request: ModelRequest): Part[] {
  const { prompt, tools, body, vendor } = request;
  // The order decides when several could answer: `??` moves on only from null or undefined, and
  // later answerers are not even called once one has replied.
  const report =
    answerAsRfpCoordinator({ prompt }) ??
    answerAboutProposal({ prompt }) ??
    answerAboutInbox({ prompt }) ??
    answerWithSenderSummary({ prompt }) ??
    answerWithAssessments({ prompt }) ??
    answerWithDraft({ prompt }) ??
    answerAsRoomDesigner({ prompt, body }) ??
    answerAboutExpense({ prompt }) ??
    answerWithButtons({ prompt }) ??
    answerAsConcierge({ prompt }) ??
    answerAsWriter({ prompt, body }) ??
    answerAsTailor({ prompt, body }) ??
    answerAboutDraft({ prompt, body }) ??
    answerAboutRun({ prompt, body }) ??
    answerAboutMemory({ prompt }) ??
    answerAboutRelevance({ prompt }) ??
    answerAboutHome({ prompt }) ??
    answerInRoomVoice({ prompt }) ??
    answerAboutWiki({ prompt }) ??
    answerAboutKnowledge({ prompt });
  if (report) return [report];
  const collected = answerAsCollector(request);
  if (collected) return collected;
  const { said, results } = lastExchange(body);
  // An offered tool tells these two agents apart, whatever the words say, so this has to come
  // before the words are looked at.
  if (tools.includes('finalize_step_candidate')) return answerAsCompileAgent(results);
  if (tools.includes('finish_card_action')) return answerAsPressedButton(results);
  if (isBuildNotice(said)) return answerBuildNotice(said, results);
  const inReview = answerAsReviewer(said, results, tools);
  if (inReview) return inReview;
  const inNewRoom = answerAsInterviewer(request, said, results);
  if (inNewRoom) return inNewRoom.flatMap(lineByLine);
  const inWorkflow = answerAsFolderSummary(said, results, tools);
  if (inWorkflow) return inWorkflow;
  if (vendor === 'anthropic' && said.startsWith('# Goal') && said.includes('render_stock_brief'))
    return answerAsStockAnalyst(request);
  // A goal or task wraps the typed words in headings. Only the first line under them counts, in
  // lower case and without its closing marks: “# Goal”, a blank line and “Plan my week!” become
  // “plan my week”. Other messages are taken whole.
  const typed = (/^# (?:Goal\n|Task: .*\n\n## Prompt)\n(.*)/.exec(said)?.[1] ?? said)
    .toLowerCase()
    .replace(/[.!?]+$/, '');
  // The words must match exactly, and the script's tool must be on offer; otherwise the request
  // falls through to memory.
  const script = offlineScripts.find(({ words, tool }) => words === typed && tools.includes(tool));
  const parts = script?.answer(results, tools) ?? [answerFromMemory(said, body) ?? plausibleText(prompt)];
  return parts.flatMap(lineByLine);
}
