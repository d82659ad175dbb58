/*
 * Turns a sending operation into the physical step that delivers its message. The recipient is
 * resolved first, because both the approval and the choice of account depend on whether it is the
 * owner. The tool is then chosen from what the plan insists on, else from the connected senders of
 * the output's channel. Questions and decisions go into the binding that is passed in, and the
 * step is returned for the caller to add. The steps already in that binding influence the choice
 * of account, so those that read should be bound before this one.
 */
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { CompileDecision } from '#shared/schemas/compileDecision.ts';
import type { PhysicalStep } from '#shared/schemas/physicalStep.ts';
import type { SemanticOperation } from '#shared/schemas/semanticPlan.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { classifyRecipient } from '../context/recipients.ts';
import { toolOf, type CatalogTool, type ToolCatalog } from '../context/toolCatalog.ts';
import { isRecipientField, toSnakeCase } from '../rules/fieldRules.ts';
import { isDeliveryTool } from '../rules/toolRoles.ts';
import type { Binding, CompileContext } from './binder.ts';
import { channelOf, recipientQuestion, resolveRecipient, type Channel } from './recipient.ts';
import {
  connectionOfSource,
  resolveInferredTool,
  sourcesOf,
  toolDecision,
  type ToolSelection,
} from './selectTool.ts';
import { agentStep, CRITERIA, usingTool, withPlannerIntent } from './stepParts.ts';
import { buildDeliveryCandidatePool } from './toolPools.ts';

/** What the name of a channel's tool holds. Other senders, such as of an invoice, carry no message. */
const CHANNEL_TOOLS: Readonly<Record<Channel, RegExp>> = { email: /mail|outlook/, slack: /slack/ };
/**
 * Matches whole words between underscores: "mail_send_draft" passes, "resend_mail" and
 * "mail_sender" do not.
 */
const SENDS = /(?:^|_)(?:send|post)(?:_|$)/;

/** Only what is known to stay with the owner goes out unasked. */
export const needsApproval = (recipient: unknown, selfAddresses: readonly string[]): boolean =>
  classifyRecipient(recipient, selfAddresses).class !== 'self';

/**
 * Classifies just as `needsApproval` does, so both agree as long as they get the same recipient
 * and addresses. It is silent only for the owner's own address.
 */
export function sendApprovalDecision(
  { id }: SemanticOperation,
  recipient: unknown,
  selfAddresses: readonly string[],
): CompileDecision {
  const { class: kind, reasonCode } = classifyRecipient(recipient, selfAddresses);
  return {
    kind: 'approval_set',
    operationId: id,
    stepId: id,
    detail:
      kind === 'self'
        ? `${id} sends to the owner's own address and needs no approval (${reasonCode}).`
        : `${id} needs approval before it sends (${reasonCode}).`,
    silent: kind === 'self',
    overridable: false,
  };
}

/** Of several accounts, those that the message is about: that it refers to, else that the plan reads. */
function closestSenders(
  op: SemanticOperation,
  { sources }: AuthoringRequirements,
  senders: readonly CatalogTool[],
  { catalog, steps }: { catalog: ToolCatalog; steps: readonly PhysicalStep[] },
): readonly CatalogTool[] {
  // Both lists can hold undefined, for a source or a step without a connection. The filter below
  // therefore demands a `connectionId`, or senders without one would match these gaps.
  const referred = sourcesOf(op, sources).map((source) => connectionOfSource(source, catalog));
  const read = steps.map((step) => toolOf(step, catalog)?.connectionId);
  const near = [referred, read].map((ids) =>
    senders.filter(({ connectionId }) => connectionId && ids.includes(connectionId)),
  );
  // The lists are tried in order and not merged. With senders on accounts A and B, a reference to
  // A leaves A even if earlier steps read B. Without any match all senders stay, and the caller
  // may have to ask.
  return near.find((own) => own.length > 0) ?? senders;
}

/** The insisted sender, else one of the destination's channel. */
function selectDeliveryTool(
  op: SemanticOperation,
  requirements: AuthoringRequirements,
  { availableTools, health }: CompileContext,
  { steps, isToOwner }: { steps: readonly PhysicalStep[]; isToOwner: boolean },
): ToolSelection {
  const channel = channelOf(requirements.output);
  const insisted = resolveInferredTool(op, availableTools);
  // A delivery tool that the plan insists on is taken as it is, with no test of the channel and no
  // question about accounts.
  if (insisted?.tool && isDeliveryTool(insisted.tool.name, insisted.tool)) return insisted;
  // Set only when the insistence gave no tool. The pool is then searched for that bare name
  // instead of for the channel's senders.
  const wanted = insisted && !insisted.tool ? bareToolName(op.inferredTools[0] ?? '') : undefined;
  const tools = buildDeliveryCandidatePool(availableTools, { health }).flatMap(({ tool }) => {
    const name = bareToolName(tool.name);
    const serves = CHANNEL_TOOLS[channel].test(toSnakeCase(name)) && SENDS.test(toSnakeCase(name));
    return (wanted ? name === wanted : serves) ? tool : [];
  });
  // One tool stands for each account, the first in pool order, so two senders of the same account
  // do not look like a choice. Tools without a connection share one group.
  const accounts = Map.groupBy(tools, ({ connectionId }) => connectionId);
  const firsts = [...accounts.values()].flatMap(([first]) => first ?? []);
  const senders = closestSenders(op, requirements, firsts, { catalog: availableTools, steps });
  const [tool] = senders;
  // What the insistence gave, such as its own question, comes before the general one below.
  if (!tool && insisted) return insisted;
  if (!tool) {
    return {
      question: {
        id: 'tool_health',
        prompt: `Nothing that is connected sends by ${channel}, which "${op.title}" needs. Connect a service that does, or choose another way.`,
        target: { operationId: op.id },
      },
    };
  }
  // Which of the owner's accounts writes to the owner makes no difference.
  if (senders.length > 1 && !isToOwner) {
    const choices = senders.map(
      ({ name, connectionId = '' }) => `"${name}" for ${health?.nameOf(connectionId) ?? connectionId}`,
    );
    // No tool is returned with this question, so the step is built without a tool name until the
    // planner has answered.
    return {
      question: {
        id: 'tool_disambiguation',
        prompt: `Op "${op.id}" could send from several accounts. Ask the owner which, then put its tool into inferredTools: ${choices.join(', ')}.`,
        target: { operationId: op.id },
        audience: 'planner',
      },
    };
  }
  return { tool, decision: toolDecision(op.id, `${op.type} → ${tool.name}`, true) };
}

/** A step that sends what its wires bring to whom the plan names. Without a tool or a recipient it is asked about. */
export function buildSendStep(
  op: SemanticOperation,
  requirements: AuthoringRequirements,
  context: CompileContext,
  { steps, questions, decisions }: Binding,
): PhysicalStep {
  const { selfAddresses } = context;
  const to = resolveRecipient(op, requirements);
  const needsYes = needsApproval(to, selfAddresses);
  // Approval doubles as the test for the owner: only a recipient classed as `self` lets the first
  // of several accounts be taken unasked.
  const selection = selectDeliveryTool(op, requirements, context, { steps, isToOwner: !needsYes });
  const open = [selection.question, recipientQuestion(op, to, channelOf(requirements.output))];
  // Asked whether or not the binding is strict, unlike the questions that pass through `note`. A
  // missing tool and a missing recipient can both be asked about at once.
  questions.push(...open.filter((question) => question !== undefined));
  if (selection.decision) decisions.push(selection.decision);

  const { shape } = requirements.output;
  const toolName = selection.tool?.name;
  // Recipient fields are left out because `to` already carries the resolved recipient, which may
  // be a run input in place of the planner's text.
  const given = Object.entries(op.toolArgs ?? {}).filter(([name]) => !isRecipientField(name));
  const scope = `Send the ${shape === 'none' ? 'message' : shape} to "${to}" using ${toolName}. Use what the previous step produced.`;
  return agentStep(op, 'send', CRITERIA.sent, {
    ...usingTool(toolName),
    riskLevel: 'medium',
    approvalRequired: needsYes,
    staticInputs: { to, ...Object.fromEntries(given) },
    judgmentScope: withPlannerIntent(scope, op.goal),
  });
}
