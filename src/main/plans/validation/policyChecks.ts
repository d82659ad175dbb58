/*
 * Judges each step of a physical plan by the side effects of the tool it is bound to, and returns
 * an error for every rule broken. One check holds those effects against the constraints of the
 * work spec, the other against the action type the step declares. Both read the tool catalog from
 * the invariant context. The policy check goes on to search by bare name and joins the effects of
 * all tools it finds, while the alignment check passes over a step whose tool gives no side
 * effect.
 */
import { bareMcpToolName } from '#main/connections/index.ts';
import type { PolicyReason } from '#shared/schemas/compilationError.ts';
import type { WesActionType } from '#shared/schemas/planVocabulary.ts';
import { DEFAULT_MCP_CONTRACT, type SideEffectType } from '#shared/schemas/toolContract.ts';
import { makeError } from '../compileErrors.ts';
import { listCatalogTools, toolOf, type CatalogTool } from '../context/toolCatalog.ts';
import type { Invariant, InvariantContext } from './invariantContext.ts';

const bareNameOf = (tool: CatalogTool): string => bareMcpToolName(tool.name, tool.connectionId);

/** Where several connections offer a tool of this name, the step may reach any of them. */
function toolsBehind(toolName: string, { availableTools }: InvariantContext): CatalogTool[] {
  // An exact entry in the catalog wins and stands alone. Otherwise the result can hold several
  // tools, or none when no bare name matches.
  const tool = availableTools.get(toolName);
  return tool ? [tool] : listCatalogTools(availableTools).filter((other) => bareNameOf(other) === toolName);
}

export const checkSideEffectPolicy: Invariant = (context) => {
  const { allowExternalSend, allowDestructive, forbid } = context.workSpec.constraints;
  return context.physicalPlan.steps.flatMap(({ id: stepId, toolName, actionType }) => {
    if (!toolName) return [];
    const violation = (policyReason: PolicyReason, what: string) =>
      makeError('side_effect_policy_violation', `Step ${stepId} ${what}`, { stepId, policyReason, toolName });
    const usesTool = `uses tool "${toolName}"`;

    // Either side may name a connection's tool with or without its connection.
    const tools = toolsBehind(toolName, context);
    // If the step says gmail_send and the catalog holds mcp_c1_gmail_send under that bare name, an
    // entry in the forbid list matches in either spelling.
    const names = [
      toolName,
      bareMcpToolName(toolName),
      ...tools.flatMap((tool) => [tool.name, bareNameOf(tool)]),
    ];
    // A forbidden tool ends the check of this step with this one error, whatever the constraints
    // allow.
    if (names.some((name) => forbid.includes(name))) {
      return violation('forbid', `${usesTool} which is in the workspace forbid list.`);
    }

    // The effects of all candidates are joined, so one connection whose tool is destructive is
    // enough to make the step count as destructive.
    const effects = new Set(tools.flatMap(({ sideEffects }) => sideEffects ?? []));
    if (effects.size === 0) {
      // With no declared effect, a name outside the known MCP tools is left alone. A known MCP
      // tool is judged by the default contract instead, so a missing declaration does not exempt
      // it.
      if (!context.availableMcpToolNames?.has(bareMcpToolName(toolName))) return [];
      effects.add(DEFAULT_MCP_CONTRACT.sideEffects);
    }
    // The rules are independent, so one step can collect several errors; a rule that is kept
    // leaves false, which the filter removes. No constraint can permit a financial effect.
    return [
      effects.has('external_send') &&
        !allowExternalSend &&
        violation(
          'external_send_not_allowed',
          `${usesTool} with external_send side effect, but WorkSpec.constraints.allowExternalSend is false.`,
        ),
      (effects.has('destructive') || actionType === 'delete') &&
        !allowDestructive &&
        violation(
          'destructive_not_allowed',
          'performs a destructive action but WorkSpec.constraints.allowDestructive is false.',
        ),
      effects.has('financial') &&
        violation(
          'financial',
          `${usesTool} with financial side effect, which requires explicit grant (not yet supported).`,
        ),
    ].filter((error) => error !== false);
  });
};

interface Expectation {
  /**
   * Only this list decides; the text is just its wording in the message.
   */
  fits: readonly SideEffectType[];
  text: string;
}

const READS: Expectation = {
  fits: ['none', 'internal_read', 'external_read', 'internal_write'],
  text: 'read-only or internal_write',
};
const WRITES: Expectation = {
  fits: ['internal_write', 'external_write'],
  text: 'internal_write or external_write',
};

/**
 * An action type without an entry, such as transform, has no expectation and is not reported.
 */
const EXPECTATIONS: Partial<Record<WesActionType, Expectation>> = {
  search: READS,
  read: READS,
  query: READS,
  analyze: READS,
  verify: READS,
  create: WRITES,
  update: WRITES,
  send: { fits: ['external_send'], text: 'external_send' },
  delete: { fits: ['destructive', 'external_write'], text: 'destructive or external_write' },
};

export const checkActionTypeToolAlignment: Invariant = ({ physicalPlan, availableTools }) =>
  physicalPlan.steps.flatMap((step) => {
    const { id: stepId, toolName, stepType, actionType } = step;
    const sideEffect = toolOf(step, availableTools)?.sideEffects;
    const expected = EXPECTATIONS[actionType];
    // A delete bound to an external_write tool passes, while a create bound to an external_read
    // tool is reported.
    if (stepType === 'judgment' || !sideEffect || !expected || expected.fits.includes(sideEffect)) return [];
    return makeError(
      'action_type_tool_mismatch',
      `Step ${stepId} declares actionType "${actionType}" but is bound to tool "${toolName}" whose side effect is "${sideEffect}". An action of this type expects a tool with side effect ${expected.text}. The plan will execute but is likely to produce wrong results (e.g. a "create" step bound to a read tool produces nothing).`,
      { stepId, toolName },
    );
  });
