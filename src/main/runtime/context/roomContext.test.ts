import { expect, onTestFinished, test } from 'vitest';
import type { AgentTask } from '#main/contracts/agents.ts';
import { setProgramFlag, type ContextRef } from '#main/lib/index.ts';
import { roomMaterials, roomPrograms } from '#main/rooms/directory/index.ts';
import { standIn } from '#tests/support/standIn.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { mergeProgramMaterialRefs, mergeRoomMaterialRefs } from './materialRefs.ts';
import { roomFaceForTask } from './layers/identity.ts';

useTestDatabase();

const ref = (id: string, type = 'artifact'): ContextRef => ({ type, id });

test('what a room keeps comes first, and nothing comes twice', () => {
  const kept = [ref('a'), ref('b')];
  onTestFinished(
    standIn(roomMaterials, {
      materialContextRefs: () => kept,
      materialRefsForPlaybook: () => kept,
      directSessionMaterialRefs: () => [],
    }),
  );
  // `b` is kept by the room already and must not come again. `a` stays although its id is known,
  // because its type differs: a reference is the same only when both agree.
  const own = [ref('c'), ref('b'), ref('a', 'agent')];
  const merged = [ref('a'), ref('b'), ref('c'), ref('a', 'agent')];
  const task: AgentTask = { type: 'playbook-step', workspaceId: 'w', agentId: 'x', contextRefs: own };
  expect(mergeRoomMaterialRefs('w', 'p', own)).toEqual(merged);
  expect(mergeProgramMaterialRefs({ ...task, playbookId: 'p' })).toEqual(merged);
  // `toBe` asks for the very same array: without a playbook nothing is merged or copied.
  expect(mergeProgramMaterialRefs(task)).toBe(own);
  expect(mergeRoomMaterialRefs('w', undefined, own)).toBe(own);
});

test('an agent shows its face in rooms that it belongs to', () => {
  const program = { id: 'p', name: 'Bids', personas: [] };
  const persona = { name: 'Scout', role: 'Finds bids' };
  onTestFinished(
    standIn(roomPrograms, {
      isPlaybookOnHold: () => false,
      localProgramDefinition: (_, id) => (id === 'p' ? program : undefined),
      programForRoomSession: (_, session) => {
        // Shows that a failing lookup ends in null and does not reach the caller.
        if (session === 'broken') throw new Error('broken');
        return session === 'room' ? program : undefined;
      },
      programIdForPlaybook: () => null,
      roomBriefing: () => '',
      programRoomIncludesAgent: (_w, _p, agentId) => agentId === 'ann',
      personaForAgent: () => persona,
    }),
  );
  const ann = { id: 'ann', name: 'Ann' };
  const face = (fields: Partial<AgentTask>, agent = ann) =>
    roomFaceForTask({ type: 'chat', workspaceId: 'w', agentId: agent.id, ...fields }, agent);
  const inRoom = { roomScope: { roomId: 'r', programId: 'p' } };
  // The first case finds the program by the scope of the room, the next by the session alone.
  expect(face(inRoom)).toEqual({ program, persona });
  expect(face({ sessionId: 'room' })).toEqual({ program, persona });
  expect(face(inRoom, { id: 'bob', name: 'Bob' })).toBeNull();
  expect(face({ sessionId: 'other' })).toBeNull();
  expect(face({ sessionId: 'broken' })).toBeNull();
  // Comes last, because the flag stays off for the workspace from here on.
  setProgramFlag('w', 'programs.oneTeammate', false);
  expect(face(inRoom)).toBeNull();
});
