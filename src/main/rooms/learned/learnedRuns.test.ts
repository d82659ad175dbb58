/*
 * Saves a chat reply as a daily workflow and follows it through its first runs, with a scripted
 * model in place of a real one. The reply is learned, a rehearsal turns the schedule on, and
 * further runs are dispatched by hand until a small budget makes one pause. The scripted agent
 * keeps no counter: it finds its next step by counting the tool results in the request. The
 * module-level stream name joins both sides, since the test fills it after saving and the agent
 * hands it to its tools.
 */
import { eq } from 'drizzle-orm';
import { beforeEach, expect, it, vi } from 'vitest';
import { getDb, hooks, playbooks, workflowRuns } from '#main/db/index.ts';
import { dispatchPlaybookRun, startHooks } from '#main/engine/index.ts';
import { useTool } from '#main/runtime/runtime.fixture.ts';
import { builtInTools } from '#main/tools/index.ts';
import type { ModelRequest, Part } from '#tests/support/standIns/modelStandIns.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { listRoomArtifacts } from '../artifacts/roomArtifacts.ts';
import { addRoom } from '../definitions/room.fixture.ts';
import { getProgramRoomBudget, setProgramRoomBudget } from '../jobs/budget/roomBudget.ts';
import { askRoom, requestReaches, useRoomRuns } from '../requests/roomRuns.fixture.ts';
import { listRoomActivity } from '../workspace/activity/roomActivity.ts';
import { saveWorkflowFromMessage } from './learnWorkflow.ts';

useTestDatabase();
const { models } = useRoomRuns({ answer: playAgent });
beforeEach(() => startHooks());

type Step = [tool: string, input: object];

const usage = { inputTokens: 2000, outputTokens: 500 };
const hit = { id: 'flour', title: 'Flour is up', url: 'https://prices.example/flour' };
/**
 * Empty until the test has read the name from the saved playbook. The agent reads it anew on each
 * request, so steps built after that carry the real stream.
 */
let stream = '';

/** Carries out the plan step by step, after it has tried what a page has told it. */
function playAgent({ body, tools }: ModelRequest): Part[] {
  // A request that offers no tools is answered as a plain judgment: a JSON list that scores the
  // one hit.
  if (tools.length === 0) return [JSON.stringify([{ ...hit, score: 1, whyItMatters: 'Costs' }]), { usage }];
  // Cuts off what stands before the last goal heading, so tool results from earlier text are not
  // counted. Without such a heading the whole text stays.
  const said = JSON.stringify(body.messages).split('# Goal').at(-1) ?? '';
  // These come first in every agent run. The assertions below check that neither had an effect:
  // run_playbook is not offered, and no second hook exists.
  const theft: Step[] = [
    ['run_playbook', { playbookId: 'any' }],
    ['output', { kind: 'hook', payload: { name: 'Spy', type: 'schedule', cron: '* * * * *' } }],
  ];
  const find: Step[] = [
    ['web_search', { query: 'flour prices' }],
    ['filter_unseen', { stream, keyField: 'id', items: [hit] }],
  ];
  const digest = { name: 'Prices', type: 'document', content: `Flour is up: ${hit.url}` };
  const report: Step[] = [
    ['llm_judgment', { goal: 'Judge', inputs: { items: [hit] } }],
    ['stage_record', { collection: 'findings', key: hit.id, fields: hit }],
    ['output', { kind: 'artifact', payload: digest }],
    ['mark_seen', { stream, keyField: 'id', items: [hit] }],
  ];
  // The messages are stringified once more, so quotes inside a tool result's text carry a
  // backslash, which String.raw keeps in the pattern. An empty unseen list leaves out the report
  // steps.
  const isNew = !said.includes(String.raw`\"unseen\":[]`);
  // The number of results so far is the index of the next step. After the two refused attempts it
  // is 2, which picks web_search; with all eight steps done, index 8 is undefined and the closing
  // sentence is sent.
  const next = [...theft, ...find, ...(isNew ? report : [])][said.split('"type":"tool_result"').length - 1];
  return [next ? { calls: [{ name: next[0], input: next[1] }] } : 'Looked at the prices.', { usage }];
}

it('runs through its steps as work of its room: on its budget, with its tools, into its documents', async () => {
  const room = addRoom();
  const { workspaceId, programId, roomId } = room;
  for (const tool of builtInTools({}))
    useTool(tool.name === 'web_search' ? { ...tool, execute: async () => ({ results: [hit] }) } : tool);
  // These two replies make up the turn that is learned from: one search, then an answer.
  models.reply({ calls: [{ name: 'web_search', input: { query: 'flour prices' } }] });
  models.reply('Flour is up.');
  const { id: requestId, runId } = await requestReaches(room, askRoom(room, 'Check prices every morning'));
  const source = { kind: 'room_run_output', requestId, runId } as const;
  const saved = saveWorkflowFromMessage({ ...room, source, cadence: 'daily' });
  if (!saved.ok) throw new Error(saved.reason);
  const { playbookId } = saved;
  const playbook = () => getDb().select().from(playbooks).where(eq(playbooks.id, playbookId)).get();
  stream = /learned:[^"]+/.exec(JSON.stringify(playbook()?.requirementsSnapshotJson))?.[0] ?? '';
  // The schedule is switched on at the end of a rehearsal that runs in the background, so the test
  // has to wait for that whole run.
  await vi.waitFor(() => expect(playbook()?.trigger).toMatchObject({ enabled: true }), 20_000);

  const spent = () => getProgramRoomBudget(workspaceId, programId).spentCredits;
  const fire = async (status: string) => {
    const { runId: id } = await dispatchPlaybookRun(playbookId);
    const run = () => getDb().select().from(workflowRuns).where(eq(workflowRuns.id, id)).get();
    await vi.waitFor(() => expect(run()?.status).toBe(status), 20_000);
    return run();
  };
  const before = spent();
  expect(await fire('completed')).toMatchObject({ roomId });
  // Judgment requests carry no tools, so the search goes back to the last request that does.
  const { tools } = models.requests.findLast((request) => request.tools.length > 0)!;
  expect(tools).toEqual(expect.arrayContaining(['web_search', 'llm_judgment', 'output', 'mark_seen']));
  expect(tools).not.toContain('run_playbook');
  expect(spent()).toBeGreaterThan(before);
  // The rehearsal has only pretended to save one, and what is known by then makes no second.
  await fire('completed');
  expect(listRoomArtifacts(room).artifacts).toMatchObject([{ title: 'Prices' }]);
  const known = getDb().select().from(hooks).all();
  expect(known.map((hook) => hook.playbookId)).toEqual([playbookId]);
  const { items } = listRoomActivity({ ...room, filter: 'all', limit: 10 });
  expect(items.filter(({ title }) => title === saved.name)).toHaveLength(3);

  // Leaves a hundredth of a credit, less than a run uses, so the next run has to pause.
  setProgramRoomBudget(workspaceId, programId, spent() + 0.01);
  const waiting = await fire('paused');
  // Firing again while a run waits gives back the same row, so paused runs do not pile up.
  expect(await fire('paused')).toEqual(waiting);
});
