/*
 * Collects what a dependency manifest needs to know of a playbook beyond its plan: declared
 * inputs, credentials that its text and steps refer to, and enabled sources that need a key of the
 * user's own. The database is read once, while the context is built; the tool lookups are
 * functions that ask the survey later, when the manifest calls them.
 */
import { and, eq } from 'drizzle-orm';
import { collectPlaybookCredentialRefs, isPlatformManagedSource } from '#main/connections/index.ts';
import { getDb, playbooks, playbookSources } from '#main/db/index.ts';
import { definitionFromTool, type StepDefinition } from '#main/plans/index.ts';
import { SOLUTION_PACKS } from '#shared/packs/catalog.ts';
import { rfpSourceCredentialFieldKeys } from '#shared/rfpSources.ts';
import type { ToolSurvey } from '../toolSurvey.ts';
import type { ManifestContext } from './manifest.ts';

/** What is known of a stored playbook beside its compiled plan. */
export function buildManifestContext(
  { playbookId, model }: { playbookId: string; model?: string | undefined },
  survey: ToolSurvey,
): ManifestContext {
  // An unknown id gives no row and no error: the context then has empty inputs, and the credential
  // scan gets null for both instructions and steps.
  const playbook = getDb().select().from(playbooks).where(eq(playbooks.id, playbookId)).get();
  const { instructions, steps } = playbook ?? {};
  return {
    resolveToolOwners: survey.resolveToolOwners,
    connectionOf: survey.connectionOf,
    // Decided by exclusion, so a name that nobody offers counts as a connection's tool too.
    isConnectionTool: (name) => !survey.builtInTool(name) && !survey.isCustomTool(name),
    definitionFor: ({ toolName }) =>
      toolName === undefined ? undefined : builtInDefinition(toolName, survey),
    inputs: playbook?.inputs ?? [],
    sources: ownKeySources(playbookId),
    proseCredentialRefs: collectPlaybookCredentialRefs({
      instructions: instructions ?? null,
      steps: steps ?? null,
    }),
    model: model ?? null,
  };
}

/**
 * Undefined for a tool that is not built in. The probes take their live contract hash from here as
 * well, so a change to this definition also shows up in the drift check.
 */
export function builtInDefinition(toolName: string, survey: ToolSurvey): StepDefinition | undefined {
  const tool = survey.builtInTool(toolName);
  return tool && definitionFromTool(tool);
}

/** The playbook's sources that Tavrin does not supply with a key. */
export const ownKeySources = (playbookId: string): ManifestContext['sources'] =>
  getDb()
    .select({ mcpId: playbookSources.mcpId, sourceTypeId: playbookSources.sourceTypeId })
    .from(playbookSources)
    .where(and(eq(playbookSources.playbookId, playbookId), eq(playbookSources.enabled, true)))
    .all()
    .filter(({ mcpId, sourceTypeId }) => !isPlatformManagedSource(mcpId, sourceTypeId))
    .map(({ mcpId, sourceTypeId }) => ({
      mcpId,
      sourceTypeId,
      requiredFields: keyFieldsOf(mcpId, sourceTypeId),
    }));

/** As far as they are known without asking the source's server. */
function keyFieldsOf(mcpId: string, sourceTypeId: string): string[] {
  // Several packs may list the same source; the fields that they name are pooled, and a source
  // that names none adds nothing.
  const ofPacks = SOLUTION_PACKS.flatMap((pack) => pack.playbookSources)
    .filter((source) => source.mcpId === mcpId && source.sourceTypeId === sourceTypeId)
    .flatMap(({ missingCredentialField }) => missingCredentialField ?? []);
  // The set keeps the first of equal keys: "key" from the source and "key", "token" from the packs
  // give "key", "token".
  return [
    ...new Set([...rfpSourceCredentialFieldKeys(mcpId, sourceTypeId).map(({ key }) => key), ...ofPacks]),
  ];
}
