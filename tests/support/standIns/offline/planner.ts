/*
 * Plays a planner and the workflow it plans, a Monday mail that names the files of a folder.
 * Conversations are generators that yield tool calls and take up their results. Each answer makes
 * a new generator and hands it to replay with the results so far, so no state is kept here between
 * answers. plan proposes the workflow, repair answers a build notice about its listing step, and
 * run carries it out. Summaries come from summaryOf in previews and mail alike, so they agree for
 * the same listing.
 */
import { OWNER } from '../gmail/mailbox.ts';
import type { ModelRequest, Part } from '../modelStandIns.ts';
import { replay, type Work } from '../replay.ts';
import type { OfflineScript } from './offlineScript.ts';
import { field } from './web.ts';

export const FOLDER_SUMMARY_WORDS = 'Every Monday, list the files in a folder and mail me a summary';

/** The file server's own, whichever that is. */
const OWN_FOLDER = '.';
/**
 * Shared by the plan and by run, so that the judgement made in a run has the goal that was
 * planned.
 */
const SUMMARY_GOAL = 'Write a short summary that names each file.';
const BUILD_NOTICE = /^\[System notice\] The build cannot get step/;

/** The arguments of `propose_semantic_plan` for that sentence. Its steps: list_files, summarize, mail. */
export const folderSummaryProposal = (folder: string) => ({
  requirements: {
    cadence: { kind: 'schedule', cron: '0 8 * * 1', humanLabel: 'Every Monday at 8:00' },
    sources: [{ id: 'folder', label: 'Your folder', kind: 'mcp_tool', toolName: 'list_directory' }],
    entity: { type: 'file', identityHint: 'name' },
    output: { shape: 'email', destination: { kind: 'email', target: OWNER } },
  },
  semanticPlan: {
    version: 'semantic-ir/0.1',
    archetype: 'record_pipeline',
    title: 'Monday folder summary',
    objective: 'Every Monday at 8:00, list the files in your folder and e-mail you a summary.',
    operations: [
      {
        id: 'list_files',
        type: 'fetch_records',
        title: 'List the files',
        goal: 'List the files in the folder.',
        sourceRefs: ['folder'],
        toolArgs: { path: folder },
      },
      {
        id: 'summarize',
        type: 'draft_message',
        title: 'Write the summary',
        goal: SUMMARY_GOAL,
        dependsOn: ['list_files'],
      },
      {
        id: 'mail',
        type: 'send_message',
        title: 'Mail it to you',
        goal: 'E-mail the summary to the owner.',
        dependsOn: ['summarize'],
        destinationRef: 'requirements.output.destination',
      },
    ],
  },
});

/**
 * Makes a single call and waits for its result. A missing result becomes an empty string, in which
 * says finds no flag.
 */
function* call(name: string, input: object = {}): Work {
  const [result = ''] = yield [{ name, input }];
  return result;
}

/**
 * Looks for a flag that is true. Results may hold JSON inside JSON, so the backslashes go first
 * and an escaped flag reads like a plain one.
 */
const says = (result: string, name: string): boolean =>
  new RegExp(`"${name}":\\s*true`).test(result.replaceAll('\\', ''));

/** With `slips` it first makes a model's mistakes, and mends each when it is told of it. */
function* plan(slips: boolean, folder = OWN_FOLDER): Work {
  const good = folderSummaryProposal(folder);
  const { requirements, semanticPlan } = good;
  const [list, ...rest] = semanticPlan.operations;
  // A copy of the good proposal with only its first operation changed.
  const withFirst = (change: object) => ({
    requirements,
    semanticPlan: { ...semanticPlan, operations: [{ ...list, ...change }, ...rest] },
  });
  if (slips) {
    // The first slip: arguments that break off in the middle of the JSON and cannot be parsed.
    yield [{ name: 'propose_semantic_plan', input: {}, argumentText: '{"requirements": {"cadence": {"kind' }];
    // The second slip: the operation's id stands where its type, fetch_records, belongs.
    yield* call('propose_semantic_plan', withFirst({ type: 'list_files' }));
  }
  // The third slip names a tool, folder_lister, in an otherwise good plan. It stays in until the
  // revision further down.
  let result = yield* call(
    'propose_semantic_plan',
    slips ? withFirst({ inferredTools: ['folder_lister'] }) : good,
  );
  if (says(result, 'awaitingConfirmation')) {
    const steps = semanticPlan.operations.map(({ title }, at) => `${at + 1}. ${title}`);
    const question = [semanticPlan.objective, '', ...steps, '', 'Shall I build this?'].join('\n');
    const answer = yield* call('ask_user', { panelType: 'confirmation', question });
    // Anything but a clear confirmation ends the turn before the plan is compiled.
    if (!says(answer, 'confirmed')) return 'Tell me what should be different.';
    result = yield* call('compile_semantic_plan');
  }
  if (slips) {
    // The empty list takes the place of the tool named in the third slip.
    const changes = { inferredTools: [] };
    result = yield* call('revise_semantic_operation', { operationId: 'list_files', changes });
  }
  return field(result, 'compileStatus')[0] === 'compiled'
    ? 'The plan has three steps, and they are ready to be tested.'
    : 'I need a folder and a mailbox for this. Connect Local Files and Google Workspace, then ask me again.';
}

/**
 * Puts the connected folder in place of the one that the plan named, such as "Reports".
 */
function* repair(): Work {
  const changes = { toolArgs: { path: OWN_FOLDER } };
  yield* call('revise_semantic_operation', { operationId: 'list_files', changes });
  return 'I had named a folder that is not there. The step now lists the connected one.';
}

/** A build's word to the planner, which begins a turn as the owner's words do. */
export const isBuildNotice = (said: string): boolean => BUILD_NOTICE.test(said);

/**
 * Only a notice that names the listing step in backticks is repaired. For any other step the owner
 * is asked.
 */
export function answerBuildNotice(said: string, results: readonly string[]): Part[] {
  return said.includes('`list_files`') ? replay(repair(), results) : ['What should this step do instead?'];
}

/** The critic finds nothing, and the summary and its preview name the files that the test saw. */
export function answerAboutDraft({
  prompt,
  body,
}: Pick<ModelRequest, 'prompt' | 'body'>): string | undefined {
  // Searches the whole request body, not just the prompt, for the critic's instructions, and does
  // so before the prompt is matched.
  if (JSON.stringify(body).includes('You review a SemanticPlan')) return JSON.stringify({ issues: [] });
  if (prompt.startsWith('{"inputs":{"list_files"')) return JSON.stringify({ summary: summaryOf(prompt) });
  if (!/^Compose the .* real record/.test(prompt)) return undefined;
  return JSON.stringify({ content: summaryOf(prompt), description: 'The files in your folder.' });
}

function summaryOf(listing: string): string {
  // "[FILE] a.csv" becomes "- a.csv", once per name, and other entries are passed over. A name
  // ends at a backslash or a quote as well as at a line break, since the listing may be escaped
  // JSON.
  const names = new Set(Array.from(listing.matchAll(/\[FILE\] ([^\\"\n]+)/g), ([, name]) => `- ${name}`));
  return ['These files are in your folder:', '', ...names].join('\n');
}

function* run(tools: readonly string[]): Work {
  // Tools are found by how their names end, as the front part can differ. When none fits, the
  // ending itself serves as the name.
  const named = (ending: string) => tools.find((tool) => tool.endsWith(ending)) ?? ending;
  const listed = yield* call(named('_list_directory'), { path: OWN_FOLDER });
  yield* call('llm_judgment', { goal: SUMMARY_GOAL, inputs: { list_files: listed } });
  // The mail is built from the listing, so the listing has to come first.
  const body = summaryOf(listed);
  yield* call(named('_gmail_send'), { to: OWNER, subject: 'Your folder this Monday', body });
  return body;
}

/** The saved workflow, or its rehearsal. Nothing for any other run. */
export function answerAsFolderSummary(said: string, results: readonly string[], tools: readonly string[]) {
  // The second phrase is the goal of the plan's first operation. If that wording changes, it must
  // change here too, or the workflow is no longer recognised.
  const isMine = said.startsWith('# ') && said.includes('List the files in the folder.');
  return isMine ? replay(run(tools), results) : undefined;
}

export const plannerScripts: OfflineScript[] = [
  {
    words: FOLDER_SUMMARY_WORDS.toLowerCase(),
    brings: 'a plan, as the description of a new workflow',
    tool: 'propose_semantic_plan',
    // A fresh generator for each answer; replay receives all results so far along with it.
    answer: (results) => replay(plan(false), results),
  },
  {
    words: `${FOLDER_SUMMARY_WORDS.toLowerCase()}, with mistakes`,
    brings: 'the same from a planner that slips three times',
    tool: 'propose_semantic_plan',
    answer: (results) => replay(plan(true), results),
  },
  {
    words: `${FOLDER_SUMMARY_WORDS.toLowerCase()}, from the wrong folder`,
    brings: 'the same with a step that fails its test and is repaired',
    tool: 'propose_semantic_plan',
    // Names a folder other than the connected one. The repair comes later, in a turn of its own
    // that a build notice begins.
    answer: (results) => replay(plan(false, 'Reports'), results),
  },
  {
    words: `${FOLDER_SUMMARY_WORDS.toLowerCase()}, on a bad day`,
    brings: 'both the slips and the repair',
    tool: 'propose_semantic_plan',
    answer: (results) => replay(plan(true, 'Reports'), results),
  },
];
