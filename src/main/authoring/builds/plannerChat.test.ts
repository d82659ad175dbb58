/*
 * Checks that a build's message to its planner takes the private or the ordinary route according
 * to the owner's latest chat message, also after a switch.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { type AgentRuntime } from '#main/contracts/agents.ts';
import { sendChatMessage, agentRuntime } from '#main/runtime/index.ts';
import { TAVRIN_PRIVATE } from '#shared/schemas/modelModes.ts';
import { standIn } from '#tests/support/standIn.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { sessionWith } from '../authoring.fixture.ts';
import { tellPlanner } from './plannerChat.ts';

useTestDatabase();

test('a build speaks to its planner by the route that the owner has chosen last', async () => {
  // The promise never settles, so the calls stay in flight. tellPlanner reaches sendMessage before
  // its first wait, which lets the test read the recorded calls without awaiting anything.
  const sendMessage = vi.fn<AgentRuntime['sendMessage']>(() => Promise.withResolvers<string>().promise);
  const runtime: Partial<AgentRuntime> = { sendMessage, emit() {}, isChatSessionActive: () => false };
  onTestFinished(standIn(agentRuntime, runtime as AgentRuntime));
  const { id: authoringSessionId, workspaceId, chatSessionId } = sessionWith();
  for (const modelOverride of [TAVRIN_PRIVATE, 'claude-sonnet-4-6']) {
    void sendChatMessage({ workspaceId, sessionId: chatSessionId, content: 'Pay the nurse', modelOverride });
    void tellPlanner({ workspaceId, authoringSessionId, chatSessionId }, 'The build has ended.');
  }
  // The text singles out the build's messages from the owner's. The private flag is left out on
  // the ordinary route, so a missing one is read as false.
  const told = sendMessage.mock.calls.flatMap(([task]) =>
    task.userMessage === 'The build has ended.' ? [task.private ?? false] : [],
  );
  expect(told).toEqual([true, false]);
});
