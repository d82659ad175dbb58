import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { CompileDecision } from '#shared/schemas/compileDecision.ts';
import type { SemanticOperation } from '#shared/schemas/semanticPlan.ts';
import { bareToolName } from '#shared/toolNames.ts';
import { classifyRecipient } from '../context/recipients.ts';
import { toSnakeCase } from '../rules/fieldRules.ts';
import type { CompileContext } from './binder.ts';
import { resolveInferredTool, toolDecision, type ToolSelection } from './selectTool.ts';
import { buildDeliveryCandidatePool } from './toolPools.ts';

export const CONFIGURED_RECIPIENT = 'the configured recipient';

/** What the name of a channel's tool holds. Other senders, such as of an invoice, carry no message. */
const CHANNEL_TOOLS = { email: /mail|outlook/, slack: /slack/ };
const SENDS = /(?:^|_)(?:send|post)(?:_|$)/;

const RECIPIENT_WORDS = /e-?mail|recipient|address/i;

/** "Send to" names an addressee, "Topic to research" does not. */
function namesRecipient({ name, label }: AuthoringRequirements['inputs'][number]): boolean {
  if (RECIPIENT_WORDS.test(`${name} ${label}`)) return true;
  return toSnakeCase(name).split(/[_\s]/).includes('to') || /^\W*to\b|\bto\W*$/i.test(label);
}

export const inputReference = ({ name }: { name: string }): string => `{{ inputs.${name} }}`;

/** An address, or the run input that will hold one. */
export function resolveRecipient({ output, inputs }: AuthoringRequirements): string {
  const { target = '' } = output.destination;
  if (target.includes('{{')) return target;
  const wanted = target.trim();
  const input = inputs.find(wanted ? ({ id, name }) => name === wanted || id === wanted : namesRecipient);
  return input ? inputReference(input) : wanted || CONFIGURED_RECIPIENT;
}

/** Only what is known to stay with the owner goes out unasked. */
export const needsApproval = (recipient: unknown, selfAddresses: readonly string[]): boolean =>
  classifyRecipient(recipient, selfAddresses).class !== 'self';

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

function channelOf({ shape, destination }: AuthoringRequirements['output']): 'email' | 'slack' {
  if (destination.kind === 'email' || destination.kind === 'slack') return destination.kind;
  return shape === 'slack_message' || destination.target?.startsWith('#') ? 'slack' : 'email';
}

/** The pinned tool, else the first that serves the destination's channel. */
export function selectDeliveryTool(
  op: SemanticOperation,
  { output }: AuthoringRequirements,
  { availableTools, health, strict }: CompileContext,
): ToolSelection {
  const pinned = resolveInferredTool(op, availableTools);
  if (pinned && (pinned.tool || strict)) return pinned;
  const channel = channelOf(output);
  const entry = buildDeliveryCandidatePool(availableTools, { health }).find(({ tool }) => {
    const name = toSnakeCase(bareToolName(tool.name));
    return CHANNEL_TOOLS[channel].test(name) && SENDS.test(name);
  });
  if (!entry) {
    const detail = `${op.type} has no tool: nothing connected sends by ${channel}. Connect a service that does, and compile again.`;
    return { decision: toolDecision(op.id, detail) };
  }
  const { tool, segment } = entry;
  return { tool, decision: toolDecision(op.id, `${op.type} → ${tool.name} (${segment})`, true) };
}
