/*
 * Works out which setup questions a room still has open and phrases the first of them for a
 * prompt. Deriving the steps reads proposals, pack inputs, sources, the charter and the rules, and
 * yields one record per question with the flags applies, resolved and declined. A question is open
 * when it applies and is neither resolved nor declined. The summary loads the program and its
 * first-use answers, derives the same list and stops at the first open record, so the order of the
 * array decides what the owner is asked first.
 */
import { readPackSetupInputs } from '#main/packs/index.ts';
import type { ProgramDefinition, RoomFirstUse, RoomSetupStep } from '#shared/rooms/index.ts';
import { readProgramCharterRow } from '../definitions/charterRow.ts';
import { localProgramDefinition } from '../definitions/programs.ts';
import { nextOpenWebAccessProposal } from '../jobs/webAccessProposals.ts';
import { listMaterials } from '../workspace/materials.ts';
import { countGuidelineRules, resolveRuleDoc } from '../workspace/standingRules.ts';
import { getActivatedProgramRoomSetup } from './drafts.ts';
import { getRoomFirstUse } from './firstUse.ts';
import { blocksSetup, getProgramRoomSetupReadiness } from './readiness.ts';
import { isProgramSourceReady, NO_SOURCE, sourceNeedSnapshot } from './sources.ts';

/**
 * Base flags that the steps spread in first. ABSENT differs only in applies, so a step with
 * nothing to ask keeps its place in the list but is skipped by the summary.
 */
const OPEN = { applies: true, resolved: false, declined: false };
const ABSENT = { ...OPEN, applies: false };

function webAccessStep(workspaceId: string, programId: string): RoomSetupStep {
  // Only one proposal is shown at a time. This step is never reported as resolved: without an open
  // proposal it simply no longer applies.
  const proposal = nextOpenWebAccessProposal(workspaceId, programId);
  if (!proposal) return { step: 'web_access', ...ABSENT };
  const { responsibilityId, title, reason, proposedAt } = proposal;
  return { step: 'web_access', ...OPEN, webAccess: { responsibilityId, title, reason, proposedAt } };
}

function packInputStep(workspaceId: string, program: ProgramDefinition): RoomSetupStep {
  for (const packId of program.contributingPackIds) {
    // Only null counts as unanswered; an empty string would pass as an answer. Packs are searched
    // in their listed order, and the first gap ends the search.
    const input = readPackSetupInputs(workspaceId, packId).find(({ value }) => value === null);
    if (!input) continue;
    const { inputName, question, placeholder, saveLabel } = input;
    return {
      step: 'pack_input',
      ...OPEN,
      packInput: { packId, inputName, question, placeholder, saveLabel },
    };
  }
  return { step: 'pack_input', ...ABSENT };
}

/** Nothing when the room needs no source. */
function sourceNeed(
  workspaceId: string,
  { id: programId, workContract }: ProgramDefinition,
): { resolved: boolean; sourceLabel: string } | undefined {
  // A source adapter in the work contract takes precedence over the plan of an activated setup.
  // Its label falls back to the source key.
  if (workContract?.sourceAdapter) {
    const { sourceKey, sourceLabel = sourceKey } = workContract;
    return { resolved: isProgramSourceReady(workspaceId, programId, sourceKey), sourceLabel };
  }
  const setup = getActivatedProgramRoomSetup(workspaceId, programId);
  const needed = setup?.operationalPlan.responsibilities
    .flatMap(({ sourceRequirements }) => sourceRequirements)
    .find(({ required }) => required);
  // Without an activated setup, or with a plan in which no responsibility requires a source, there
  // is nothing to connect and the step will not apply.
  if (!setup || !needed) return undefined;
  const { items, ready } = getProgramRoomSetupReadiness({
    workspaceId,
    setupId: setup.id,
    expectedRevision: setup.currentRevision,
    providedMaterial: listMaterials(workspaceId, programId).length > 0,
  });
  // Ready alone is not enough: with an empty item list the second test is false, so the need stays
  // unresolved although the plan asks for a source. The label names the first item that blocks
  // setup, else the plan's first required source.
  return {
    resolved: ready && items.some(({ required }) => required),
    sourceLabel: (items.find(blocksSetup) ?? needed).label,
  };
}

function sourceStep(workspaceId: string, program: ProgramDefinition, firstUse: RoomFirstUse): RoomSetupStep {
  const need = sourceNeed(workspaceId, program);
  const { sourceDeclined, sourceDeclinedSnapshot = NO_SOURCE } = firstUse;
  // A refusal holds only for the need it was given for. Once the current snapshot differs from the
  // stored one, the question opens again.
  const declined = sourceDeclined && sourceDeclinedSnapshot === sourceNeedSnapshot(workspaceId, program);
  // The spread comes last so that a need overrides the default resolved flag and adds its label;
  // an undefined need spreads nothing.
  return { step: 'source', applies: need !== undefined, resolved: false, declined, ...need };
}

/** What the owner should settle before the room runs well: always all five, in the order in which they are asked. */
export function deriveRoomSetupSteps(
  workspaceId: string,
  program: ProgramDefinition,
  firstUse: RoomFirstUse,
): RoomSetupStep[] {
  const charter = readProgramCharterRow(workspaceId, program.id);
  // Goal or guardrails will do, and text of nothing but whitespace counts as unset.
  const hasGoal = Boolean(charter?.goalText.trim() || charter?.guardrailsText.trim());
  const ruleCount = countGuidelineRules(workspaceId, resolveRuleDoc(workspaceId, program.id)?.id ?? null);
  return [
    webAccessStep(workspaceId, program.id),
    packInputStep(workspaceId, program),
    sourceStep(workspaceId, program, firstUse),
    { step: 'goal', applies: true, resolved: hasGoal, declined: firstUse.goalDeclined },
    { step: 'priorities', applies: true, resolved: ruleCount > 0, declined: firstUse.prioritiesDeclined },
  ];
}

/** The first open step in one sentence, for a prompt. */
export function getOutstandingSetupSummary(workspaceId: string, programId: string): string | null {
  const program = localProgramDefinition(workspaceId, programId);
  // An unknown program yields no steps, and so null, the same answer as for a room with everything
  // settled.
  const steps = program
    ? deriveRoomSetupSteps(workspaceId, program, getRoomFirstUse(workspaceId, programId))
    : [];
  const open = steps.find(({ applies, resolved, declined }) => applies && !resolved && !declined);
  if (!open) return null;
  const unset = (label: string) => `Room setup: ${label} is still unset.`;
  // Each of the five step kinds returns here, so a new kind needs its own sentence.
  switch (open.step) {
    case 'web_access':
      return `Room setup: web access for the "${open.webAccess?.title ?? 'room'}" workflow is waiting for the owner's answer.`;
    case 'pack_input':
      return `Room setup: the question "${open.packInput?.question}" is waiting for the owner's answer.`;
    case 'source':
      return unset(`connecting ${open.sourceLabel ?? 'the source'}`);
    case 'goal':
      return unset("the room's goal");
    case 'priorities':
      return unset('standing priorities');
  }
}
