import { expect, onTestFinished, test } from 'vitest';
import { inputGates, type InputGates } from '#main/contracts/inputGates.ts';
import { provide } from '#main/contracts/service.ts';
import { useModelStandIns } from '#main/models/models.fixture.ts';
import { addRun, useTestRuntime, useTool } from '../runtime.fixture.ts';

const { models } = useModelStandIns();
const t = useTestRuntime();

test('an agent that begins anew does not start a workflow again that its run had started', async () => {
  addRun({ id: 'run' });
  const sent = { parentRunId: 'run', playbookId: 'reminders', inputs: { to: 'Ada', day: 'Monday' } };
  addRun({ ...sent, id: 'earlier', status: 'completed' });
  addRun({ ...sent, id: 'broken', status: 'failed', inputs: { to: 'Eve' } });
  const started: unknown[] = [];
  useTool({
    name: 'run_playbook',
    sideEffects: 'external_write',
    async execute({ inputs }, { trace }) {
      const runId = `new ${started.push(inputs)}`;
      addRun({ ...sent, id: runId, inputs: inputs as Record<string, unknown> });
      trace.push({ type: 'run_started', runId, playbookId: 'reminders', playbookName: '' });
    },
  });
  const asked: unknown[] = [];
  const owner: Partial<InputGates> = {
    openDurableChatGate: ({ props }) => void asked.push(props),
    resolveInputGate: async () => ({ resolved: true, answer: '{"action":"reject"}' }),
  };
  onTestFinished(provide(inputGates, owner as InputGates));

  for (const unattended of [true, false]) {
    for (const to of ['Ada', 'Bob', 'Bob', 'Eve']) {
      models.reply({ calls: [{ name: 'run_playbook', input: { playbookId: 'reminders', inputs: { to } } }] });
    }
    models.reply('Done.');
    await t.ask('Remind them.', { runId: 'run', autoApproveTools: true, unattended });
  }
  expect(started).toEqual([{ to: 'Bob' }, { to: 'Bob' }, { to: 'Eve' }]);
  expect(asked).toHaveLength(4);
  expect(asked[0]).toMatchObject({ reason: expect.stringContaining('once more') as string });
});
