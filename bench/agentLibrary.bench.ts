/*
 * Measures how long it takes to list agents and playbooks when the database holds a long history.
 * One test database is filled with two workspaces: 'w' has few playbooks but 50,000 runs, and
 * 'many' has 500 playbooks with heavy plans and ten runs each. The lists are then timed through
 * the same runtime functions, which find the database through the current connection set at the
 * start. That connection is global state, so it is cleared again at the end, even after a failure.
 */
import { getDb, playbooks, workflowRuns } from '#main/db/index.ts';
import { setConnection } from '#main/db/connection/current.ts';
import { createAgent, listAgents, listPlaybooks } from '#main/runtime/index.ts';
import { createTestDatabase } from '#tests/support/testDatabase.ts';
import { medianTime, type Figure } from './measuring.ts';

const RUNS = 50_000;
const AGENTS = 20;
const PLAYBOOKS = 60;
const MANY_PLAYBOOKS = 500;

/** How long the lists of agents and playbooks take in a workspace that has worked for years. */
export async function run(): Promise<Figure[]> {
  const connection = createTestDatabase();
  setConnection(connection, true);
  try {
    const db = getDb();
    const time = (minute: number) => new Date(minute * 60_000).toISOString();
    // One transaction around the whole filling saves a commit for each of the more than 55,000
    // inserts.
    db.transaction(() => {
      const about = { workspaceId: 'w', role: '', description: '', status: 'active', avatar: '' } as const;
      const agentIds = Array.from({ length: AGENTS }, (_, i) => createAgent({ ...about, name: `${i}` }).id);
      for (let i = 0; i < PLAYBOOKS; i++) {
        db.insert(playbooks)
          .values({ id: `p${i}`, workspaceId: 'w', name: `${i}`, createdAt: time(0), lastModified: time(0) })
          .run();
      }
      // 100 goals of 500 characters make about 50 KB, and the same plan goes into three columns,
      // hence the 150 KB in the figure's name.
      const plan = { steps: Array.from({ length: 100 }, () => ({ goal: 'g'.repeat(500) })) };
      const plans = { planData: plan, semanticPlanSnapshotJson: plan, requirementsSnapshotJson: plan };
      for (let i = 0; i < MANY_PLAYBOOKS; i++) {
        const times = { createdAt: time(0), lastModified: time(0) };
        db.insert(playbooks)
          .values({ id: `m${i}`, workspaceId: 'many', name: `${i}`, ...plans, ...times })
          .run();
        for (let run = 0; run < 10; run++) {
          db.insert(workflowRuns)
            .values({
              id: `m${i}-${run}`,
              workspaceId: 'many',
              playbookId: `m${i}`,
              agentId: 'a',
              startTime: time(run),
            })
            .run();
        }
      }
      const playbookSnapshot = { instructions: 'x'.repeat(2000) };
      // Runs are dealt out in turn: run 65 belongs to playbook p5 and agent 5. Since 60 is a
      // multiple of 20, a playbook's runs all have the same agent.
      for (let i = 0; i < RUNS; i++) {
        db.insert(workflowRuns)
          .values({
            id: `r${i}`,
            workspaceId: 'w',
            playbookId: `p${i % PLAYBOOKS}`,
            agentId: agentIds[i % AGENTS]!,
            startTime: time(i),
            playbookSnapshot,
          })
          .run();
      }
    });
    return [
      {
        name: 'agents: list beside 50,000 runs',
        value: await medianTime(() => listAgents('w')),
        unit: 'ms',
        limit: 20,
      },
      {
        name: 'playbooks: list beside 50,000 runs',
        value: await medianTime(() => listPlaybooks('w')),
        unit: 'ms',
        limit: 20,
      },
      {
        name: 'playbooks: 500 with 150 KB of plans each, as the window gets them',
        value: await medianTime(() => JSON.stringify(listPlaybooks('many'))),
        unit: 'ms',
        limit: 150,
      },
    ];
  } finally {
    setConnection(undefined, false);
    connection.sqlite.close();
  }
}
