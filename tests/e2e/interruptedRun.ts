import { loadDrizzleAsCommonJs } from '../../src/main/db/loadDrizzleAsCommonJs.ts';

/** Tavrin in a process of its own, whose run asks the owner something and may be killed while it waits. */

loadDrizzleAsCommonJs();
process.on('disconnect', () => process.exit());

const { eq } = await import('drizzle-orm');
const { testApp } = await import('../support/testApp.ts');
const { getDb, playbooks, timestamp, workflowRuns } = await import('#main/db/index.ts');
const { callFromPage } = await import('../support/callFromPage.ts');

const { page } = await testApp({ dataDir: process.argv[2] });
const now = timestamp();
getDb()
  .insert(playbooks)
  .values({
    id: 'paint',
    workspaceId: 'default',
    name: 'Paint signs',
    instructions: 'Ask for the colour.',
    // Nothing that could happen twice, so the next start may go on with it by itself.
    requiredTools: ['ask_user'],
    defaultAgentId: '__assistant__',
    createdAt: now,
    lastModified: now,
  })
  .run();
const playbook = { playbookId: 'paint', workspaceId: 'default' };
const { runId } = (await callFromPage(page, 'mutation', 'runs.start', playbook)) as { runId: string };
const { id, status } = workflowRuns;
while (
  getDb().select({ status }).from(workflowRuns).where(eq(id, runId)).get()?.status !== 'awaiting_input'
) {
  await new Promise((resolve) => setTimeout(resolve, 20));
}
process.send?.(runId);
