import { listPendingRuns } from '#main/engine/index.ts';
import { buildSetupCards } from '#main/onboarding/index.ts';
import {
  listAllPrograms,
  localProgramDefinition,
  requestOfRun,
  resolveProgramIdForPlaybook,
  roomRowById,
} from '#main/rooms/index.ts';
import type { DecisionCard } from '#shared/feed/index.ts';
import { personaForAgent, resolvePersona } from '#shared/rooms/index.ts';
import { gateCardOf, type PendingRun } from './gateCards.ts';

function programForRun({ id, workspaceId, roomId, playbookId, taskTitle }: PendingRun): string | undefined {
  const room = roomRowById(workspaceId, requestOfRun(workspaceId, id)?.roomId ?? roomId ?? '');
  return (
    room?.programId ??
    resolveProgramIdForPlaybook(workspaceId, playbookId) ??
    listAllPrograms(workspaceId).find(
      ({ gateTaskTitlePattern: pattern }) => pattern && new RegExp(pattern, 'i').test(taskTitle ?? ''),
    )?.id
  );
}

function teammateOf(workspaceId: string, { programId, agentName }: DecisionCard): DecisionCard['teammate'] {
  const program = programId ? localProgramDefinition(workspaceId, programId) : undefined;
  if (!program?.personas.length) return agentName ? { name: agentName, iconKey: null, colorKey: null } : null;
  const label = agentName ?? '';
  const { name, iconKey, colorKey } =
    personaForAgent({ id: '', name: label }, program) ?? resolvePersona(label, program);
  return { name, iconKey, colorKey };
}

/** What waits for the owner, the most pressing first. */
export function decisionStack(
  workspaceId: string,
  cap: number,
  surface: 'home' | 'program',
): { cards: DecisionCard[] } {
  const now = Date.now();
  const cards: DecisionCard[] = listPendingRuns(workspaceId).flatMap((run) => {
    const card = gateCardOf(run, now);
    const programId = card && programForRun(run);
    return card ? { ...card, ...(programId && { programId }) } : [];
  });
  // Rooms ask every few seconds, and only for their gates.
  if (surface === 'home') cards.push(...buildSetupCards(workspaceId));
  return {
    cards: cards
      .toSorted((one, other) => one.rank - other.rank || other.ageMs - one.ageMs)
      .slice(0, cap)
      .map((card) => ({ ...card, teammate: teammateOf(workspaceId, card) })),
  };
}
