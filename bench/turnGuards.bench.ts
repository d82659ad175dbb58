import type { AgentTask } from '#main/contracts/agents.ts';
import { upsertSetting } from '#main/db/index.ts';
import { setConnection } from '#main/db/connection/current.ts';
import { maybeAutoStage } from '#main/runtime/trackers/staging/maybeAutoStage.ts';
import { auditFinalAnswer } from '#main/runtime/turn/finalAnswer.ts';
import { openTurn } from '#main/runtime/turn/openTurn.ts';
import { textsRead } from '#main/runtime/turn/passagesOf.ts';
import { smartTruncateToolResult } from '#main/runtime/turn/tools/smartTruncateToolResult.ts';
import { sourcesOfAuthor } from '#main/tools/verification/sourcesOfAuthor.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { medianTime, type Figure } from './measuring.ts';

const task: AgentTask = { type: 'chat', workspaceId: 'w', agentId: 'sam', sessionId: 's' };

const bid = (id: number) => ({
  id: `N-${id}`,
  title: `Paving works ${id}`,
  url: `https://bids.example.org/notice/view?id=${id}&tab=summary`,
  description: 'The contractor renews the surface of the road. '.repeat(5),
});
const bids = (from: number, chars: number) => {
  const count = Math.ceil(chars / (JSON.stringify(bid(from)).length + 1));
  return Array.from({ length: count }, (_, index) => bid(from + index));
};

/** How long the checks of a turn hold up the rest of the application. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    upsertSetting('w', 'final_answer_audit', 'log');
    const turn = openTurn({
      id: 't',
      task,
      channel: 'chat:s',
      signal: new AbortController().signal,
      send: () => {},
      takeMessages: () => [],
      hasMessages: () => false,
      unreadIds: () => [],
    });
    for (let call = 0; call < 200; call++) {
      const output = { results: bids(call * 1000, 80_000) };
      turn.trace.push({
        type: 'tool_result',
        tool: 'search',
        output,
        durationMs: 1,
        outcome: 'ok',
        id: `${call}`,
      });
    }
    // Half of the links were given by a tool, half were not.
    const answer = Array.from(
      { length: 20 },
      (_, index) => bid(index % 2 ? index * 7000 : 900 + index).url,
    ).join('\n');
    const list = JSON.stringify(bids(0, 5_000_000));
    let searches = 0;
    const stage = () =>
      maybeAutoStage({
        task,
        toolName: 'search',
        toolDef: { name: 'search', description: '', inputSchema: {}, execute: async () => null },
        input: { query: `paving ${searches++}` },
        result: { results: Array.from({ length: 500 }, (_, id) => bid(id)) },
      });
    const draft = bids(100_000, 80_000).map(({ id, title }) => `${id}: ${title}`);
    const request = {
      workspaceId: 'w',
      scopeId: null,
      artifactType: 'report',
      trace: turn.trace,
      content: draft.join('\n'),
      attempt: 1,
    };
    const findSources = () => sourcesOfAuthor({ ...request, textsRead: () => textsRead(turn) }, []);
    return [
      {
        name: 'turn: find what a list of 200 bids comes from',
        value: await medianTime(findSources),
        unit: 'ms',
        limit: 1000,
      },
      {
        name: 'turn: final audit over 200 results of 80,000 characters',
        value: await medianTime(() => auditFinalAnswer(turn, answer)),
        unit: 'ms',
        limit: 200,
      },
      {
        name: 'turn: cut a result of 5 MB',
        value: await medianTime(() => smartTruncateToolResult(list)),
        unit: 'ms',
        limit: 100,
      },
      { name: 'turn: stage 500 records', value: await medianTime(stage), unit: 'ms', limit: 50 },
    ];
  } finally {
    setConnection(undefined, false);
    connection.sqlite.close();
  }
}
