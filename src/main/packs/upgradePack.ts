import { and, eq, inArray } from 'drizzle-orm';
import { deletePlaybookSource } from '#main/connections/index.ts';
import { agents, getDb, playbooks } from '#main/db/index.ts';
import { followsItsSeed } from '#main/plans/index.ts';
import type { SolutionPack, SolutionPlaybook } from '#shared/packs/solutionPack.ts';
import { RETIRED_SOURCE_TYPE_ID, RFP_APIS_MCP_ID } from '#shared/rfpSources.ts';
import type { PlaybookParam } from '#shared/schemas/playbookParam.ts';
import { idsByName, outputDestinationOf, sourceIds } from './packRows.ts';
import { writePlaybook, type PlaybookRow } from './packs.ts';
import { answerOf, withAnswer } from './setupInputs.ts';

// An upgrade changes only rows that the pack made: what it found under the same name is the owner's.

/** By pack, then by an agent's name of today: its former names, in the order to look for them. */
export const SUPERSEDED_AGENT_NAMES: Record<string, Record<string, readonly string[]>> = {};

/** By service, then by a source type of today: the types that it has replaced. */
const SUPERSEDED_SOURCES: Record<string, Record<string, readonly string[]>> = {
  [RFP_APIS_MCP_ID]: { 'govcon.api': [RETIRED_SOURCE_TYPE_ID] },
};

/** By pack: fragments that stand only in instructions which it no longer ships. */
export const SUPERSEDED_INSTRUCTION_TOKENS: Record<string, readonly string[]> = {};

export function renameSupersededAgents(
  pack: SolutionPack,
  workspaceId: string,
  ownAgentIds: readonly string[],
): string[] {
  return Object.entries(SUPERSEDED_AGENT_NAMES[pack.id] ?? {}).flatMap(([name, formerNames]) => {
    const known = idsByName(agents, workspaceId, ownAgentIds);
    if (known.has(name)) return [];
    const id = formerNames.map((former) => known.get(former)).find((one) => one && ownAgentIds.includes(one));
    if (!id) return [];
    getDb().update(agents).set({ name }).where(eq(agents.id, id)).run();
    return [id];
  });
}

/** The pack's own playbooks that still have the name of their template. */
export function withTemplates(
  pack: SolutionPack,
  workspaceId: string,
  ownPlaybookIds: readonly string[],
): { playbook: PlaybookRow; template: SolutionPlaybook }[] {
  return getDb()
    .select()
    .from(playbooks)
    .where(and(eq(playbooks.workspaceId, workspaceId), inArray(playbooks.id, ownPlaybookIds)))
    .all()
    .flatMap((playbook) => {
      const template = pack.playbooks.find(({ name }) => name === playbook.name);
      return template ? [{ playbook, template }] : [];
    });
}

export function migrateSupersededSources(
  pack: SolutionPack,
  workspaceId: string,
  ownPlaybookIds: readonly string[],
): string[] {
  const own = withTemplates(pack, workspaceId, ownPlaybookIds);
  return pack.playbookSources.flatMap(({ mcpId, sourceTypeId, playbookIndices }) => {
    const targetIds = own
      .filter(({ template }) => playbookIndices.includes(pack.playbooks.indexOf(template)))
      .map(({ playbook }) => playbook.id);
    const ids = sourceIds(targetIds, mcpId, SUPERSEDED_SOURCES[mcpId]?.[sourceTypeId] ?? []);
    for (const id of ids) deletePlaybookSource(id);
    return ids;
  });
}

export function refreshSupersededPlaybookInstructions(
  pack: SolutionPack,
  workspaceId: string,
  ownPlaybookIds: readonly string[],
): string[] {
  const tokens = SUPERSEDED_INSTRUCTION_TOKENS[pack.id] ?? [];
  return withTemplates(pack, workspaceId, ownPlaybookIds).flatMap(({ playbook, template }) => {
    const { instructions, requiredTools } = template;
    const stored = playbook.instructions ?? '';
    if (stored === instructions || !tokens.some((token) => stored.includes(token))) return [];
    writePlaybook(playbook.id, { instructions, requiredTools, inputs: answeredInputs(template, playbook) });
    return [playbook.id];
  });
}

export function refreshSeededPlaybooks(
  pack: SolutionPack,
  workspaceId: string,
  ownPlaybookIds: readonly string[],
): string[] {
  return withTemplates(pack, workspaceId, ownPlaybookIds).flatMap(({ playbook, template }) => {
    const successCriteria = template.successCriteria ?? null;
    const hasCriteria = JSON.stringify(playbook.successCriteria) === JSON.stringify(successCriteria);
    if ((hasCriteria && hasShippedSeed(playbook, template)) || !takesSeed(playbook, template)) return [];
    const inputs = answeredInputs(template, playbook);
    writePlaybook(playbook.id, { ...seedColumns(playbook, template), inputs, successCriteria });
    return [playbook.id];
  });
}

const shippedSeeds = new WeakMap<object, string>();

export function hasShippedSeed(playbook: PlaybookRow, { semanticPlan }: SolutionPlaybook): boolean {
  if (!semanticPlan) return true;
  if (!shippedSeeds.has(semanticPlan)) shippedSeeds.set(semanticPlan, JSON.stringify(semanticPlan));
  return JSON.stringify(playbook.semanticPlanSnapshotJson) === shippedSeeds.get(semanticPlan);
}

/** Not one that the owner has given a plan or steps of their own. */
export const takesSeed = (playbook: PlaybookRow, { semanticPlan, requirements }: SolutionPlaybook): boolean =>
  Boolean(semanticPlan && requirements) && followsItsSeed(playbook);

/** The shipped seed. A plan that came of another one runs on until this one has compiled. */
export function seedColumns(playbook: PlaybookRow, template: SolutionPlaybook): Partial<PlaybookRow> {
  const { planData, semanticPlanSnapshotJson } = playbook;
  const isOutdated = planData && semanticPlanSnapshotJson && !hasShippedSeed(playbook, template);
  return {
    semanticPlanSnapshotJson: template.semanticPlan ?? null,
    requirementsSnapshotJson: template.requirements ?? null,
    outputDestination: playbook.outputDestination ?? outputDestinationOf(template),
    ...(isOutdated && { planData: { ...planData, outdated: true } }),
  };
}

/** The template's inputs with what the owner has answered: a schedule must not go on without it. */
const answeredInputs = (template: SolutionPlaybook, playbook: PlaybookRow): PlaybookParam[] | null =>
  template.inputs?.map((param) => {
    const stored = playbook.inputs?.find(({ name }) => name === param.name);
    const answer = stored && answerOf(stored);
    return answer == null ? param : withAnswer(param, answer);
  }) ?? null;
