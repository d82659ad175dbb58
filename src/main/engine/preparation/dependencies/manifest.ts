import { createHash } from 'node:crypto';
import { workspaceCredentialName, type CredentialRef } from '#main/connections/index.ts';
import { isFetchTool, type StepDefinition } from '#main/plans/index.ts';
import type { PlaybookParam } from '#shared/schemas/playbookParam.ts';
import { CONSEQUENTIAL_SIDE_EFFECTS } from '#shared/schemas/toolContract.ts';
import { toolsOfStep, type CompiledPlan, type PlanStep } from '../compiledPlan.ts';
import type { ToolOwner } from '../toolSurvey.ts';
import { hasFixedValue } from '../validation/contentIssues.ts';

const order = new Intl.Collator('en');
const IDENTITY_CONSEQUENTIAL_CLASSES: ReadonlySet<string> = new Set(CONSEQUENTIAL_SIDE_EFFECTS);
const CONSEQUENTIAL_ACTION_TYPES: ReadonlySet<string> = new Set(['create', 'update', 'delete', 'send']);

export interface ToolDependency {
  stepId: string;
  /** Empty for a step without a tool. */
  toolName: string;
  required: boolean;
  /** Of the tool as it was when the plan was compiled. */
  contractHash?: string | undefined;
  /** Tools that can do the step's work instead, the best one first. */
  compatibleAlternatives: string[];
}

export interface ConnectionDependency {
  /** Once one account is settled. */
  connectionId?: string | undefined;
  integrationId?: string | undefined;
  identityConfidence: 'settled' | 'ambiguous' | 'none';
  /** Acting from another account would matter to somebody. */
  accountIdentityConsequential: boolean;
  candidateConnectionIds: string[];
  requiredTools: { toolName: string }[];
}

export interface CredentialDependency {
  ref: string;
  kind: 'source_credential' | 'named_secret' | (string & {});
  requiredFields: string[];
  required: boolean;
  discoveredVia: 'source' | 'prose_scan';
}

export interface InputDependency {
  name: string;
  required: boolean;
  hasDefault: boolean;
}

/** What a compiled plan needs from outside: names and ids, never the value of a secret. */
export interface DependencyManifest {
  tools: ToolDependency[];
  connections: ConnectionDependency[];
  credentials: CredentialDependency[];
  inputs: InputDependency[];
  /** What the run has in place of its agent's model. */
  model: string | null;
}

export interface ManifestContext {
  resolveToolOwners(toolName: string): readonly ToolOwner[];
  /** Only built-in tools have one. */
  definitionFor(step: PlanStep): StepDefinition | undefined;
  /** The connection that a qualified tool name belongs to. */
  connectionOf(toolName: string): string | undefined;
  isConnectionTool(toolName: string): boolean;
  inputs: readonly PlaybookParam[];
  /** The data sources that need a key of the owner's own. */
  sources: { mcpId: string; sourceTypeId: string; requiredFields: string[] }[];
  proseCredentialRefs: readonly CredentialRef[];
  model: string | null;
}

export const computeManifestHash = (manifest: DependencyManifest): string =>
  createHash('sha256').update(canonicalize(manifest)).digest('hex');

/** The same text for the same value, in whatever order its fields were set. Fields without a value are left out. */
export function canonicalize(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalize).join(',')}]`;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null';
  const fields = Object.entries(value)
    .filter(([, field]) => field !== undefined)
    // Different keys may count as equal in a language.
    .toSorted(([a], [b]) => order.compare(a, b) || (a < b ? -1 : 1))
    .map(([key, field]) => `${JSON.stringify(key)}:${canonicalize(field)}`);
  return `{${fields.join(',')}}`;
}

/** A step that reads a source may also allow helpers, such as a filter, which cannot replace the source. */
const canStandIn = (name: string, actionType: string | undefined): boolean =>
  (actionType !== 'read' && actionType !== 'search') || name.startsWith('mcp_') || isFetchTool({ name });

export function compileDependencyManifest(plan: CompiledPlan, context: ManifestContext): DependencyManifest {
  return {
    tools: plan.steps.map(
      ({ id, toolName = '', actionType, optional, definitionRef, allowedTools = [] }) => ({
        stepId: id,
        toolName,
        required: !optional,
        contractHash: definitionRef?.contractHash,
        compatibleAlternatives: [...new Set(allowedTools)].filter(
          (name) => name !== toolName && canStandIn(name, actionType),
        ),
      }),
    ),
    connections: connectionDependencies(plan, context),
    credentials: credentialDependencies(context),
    inputs: context.inputs.map((input) => ({
      name: input.name,
      required: input.required !== false,
      hasDefault: hasFixedValue(input),
    })),
    model: context.model,
  };
}

/**
 * One for each account that the plan works with, and one for each choice between accounts that it leaves open.
 * Tools that a step may use beside its own count where one live account offers them: a run may act only on
 * connections that were looked at, but it can do without these.
 */
function connectionDependencies({ steps }: CompiledPlan, context: ManifestContext): ConnectionDependency[] {
  const found = new Map<string, ConnectionDependency>();
  for (const step of steps) {
    const { consequential } = assessIdentityConsequence(step, context.definitionFor(step));
    for (const toolName of toolsOfStep(step)) {
      if (!context.isConnectionTool(toolName)) continue;
      const isOwn = toolName === step.toolName;
      const dependency = accountsFor(toolName, isOwn ? step.connectionId : undefined, context);
      if (!isOwn && dependency.identityConfidence !== 'settled') continue;
      if (dependency.identityConfidence === 'none' && step.optional) continue;

      const key = dependency.connectionId ?? JSON.stringify(dependency.candidateConnectionIds);
      const known = found.get(key) ?? dependency;
      found.set(key, known);
      known.accountIdentityConsequential ||= consequential;
      if (!known.requiredTools.some((tool) => tool.toolName === toolName))
        known.requiredTools.push({ toolName });
    }
  }
  return [...found.values()];
}

/** Whether it matters from which account a step acts, and why. */
export function assessIdentityConsequence(
  step: Pick<PlanStep, 'approvalRequired' | 'riskLevel' | 'actionType'>,
  definition?: StepDefinition,
): { consequential: boolean; reasons: string[] } {
  const { approvalRequired, riskLevel, actionType } = step;
  const sideEffect = definition?.safety.sideEffectClass;
  const reasons = [
    sideEffect && IDENTITY_CONSEQUENTIAL_CLASSES.has(sideEffect) && `side_effects:${sideEffect}`,
    definition?.inputs.some((port) => port.consequential) && 'consequential_input_port',
    approvalRequired && 'approval_required',
    (riskLevel === 'high' || riskLevel === 'critical') && `risk:${riskLevel}`,
    !definition && actionType && CONSEQUENTIAL_ACTION_TYPES.has(actionType) && `action_type:${actionType}`,
  ].filter((reason) => typeof reason === 'string');
  return { consequential: reasons.length > 0, reasons };
}

function accountsFor(
  toolName: string,
  boundTo: string | undefined,
  { connectionOf, resolveToolOwners }: ManifestContext,
): ConnectionDependency {
  const owners = resolveToolOwners(toolName);
  const settled =
    boundTo ?? connectionOf(toolName) ?? (owners.length === 1 ? owners[0]?.connectionId : undefined);
  const candidates =
    settled === undefined ? owners : owners.filter(({ connectionId }) => connectionId === settled);
  const integrations = new Set(candidates.map(({ integrationId }) => integrationId));
  return {
    connectionId: settled,
    integrationId: integrations.size === 1 ? [...integrations][0] : undefined,
    identityConfidence: settled !== undefined ? 'settled' : owners.length > 1 ? 'ambiguous' : 'none',
    accountIdentityConsequential: false,
    candidateConnectionIds: candidates.map(({ connectionId }) => connectionId).toSorted(),
    requiredTools: [],
  };
}

function credentialDependencies({ sources, proseCredentialRefs }: ManifestContext): CredentialDependency[] {
  const named = Map.groupBy(proseCredentialRefs, ({ name }) => name);
  return [
    ...sources
      .filter(({ requiredFields }) => requiredFields.length > 0)
      .map(({ mcpId, sourceTypeId, requiredFields }) => ({
        ref: workspaceCredentialName(mcpId, sourceTypeId),
        kind: 'source_credential',
        requiredFields,
        required: true,
        discoveredVia: 'source' as const,
      })),
    ...Array.from(named, ([ref, refs]) => ({
      ref,
      kind: 'named_secret',
      requiredFields: refs.map(({ field }) => field),
      required: false,
      discoveredVia: 'prose_scan' as const,
    })),
  ];
}
