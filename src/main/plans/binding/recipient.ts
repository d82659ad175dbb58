import { parseAddressList } from '#shared/emailAddresses.ts';
import type { AuthoringRequirements } from '#shared/schemas/authoringRequirements.ts';
import type { CompileQuestion } from '#shared/schemas/compileQuestion.ts';
import type { SemanticOperation } from '#shared/schemas/semanticPlan.ts';
import { isRecipientField, toSnakeCase } from '../rules/fieldRules.ts';

const RECIPIENT_WORDS = /e-?mail|recipient|address/i;

/** "Send to" names an addressee, "Topic to research" does not. */
function namesRecipient({ name, label }: AuthoringRequirements['inputs'][number]): boolean {
  if (RECIPIENT_WORDS.test(`${name} ${label}`)) return true;
  return toSnakeCase(name).split(/[_\s]/).includes('to') || /^\W*to\b|\bto\W*$/i.test(label);
}

export const inputReference = ({ name }: { name: string }): string => `{{ inputs.${name} }}`;

export type Channel = 'email' | 'slack';

export function channelOf({ shape, destination }: AuthoringRequirements['output']): Channel {
  if (destination.kind === 'email' || destination.kind === 'slack') return destination.kind;
  return shape === 'slack_message' || destination.target?.startsWith('#') ? 'slack' : 'email';
}

/** Who is named: by the operation itself, else by where the result goes. A folder's name is no recipient. */
function namedRecipient({ toolArgs = {} }: SemanticOperation, { output }: AuthoringRequirements): string {
  const { kind, target = '' } = output.destination;
  const own = Object.keys(toolArgs).find((name) => isRecipientField(name) && toolArgs[name]);
  if (own) return [toolArgs[own]].flat().join(', ');
  return kind === 'workspace' || kind === 'feed' || kind === 'pack_records' ? '' : target;
}

/** An address or a channel, or the run input that will hold one; undefined when nobody is named. */
export function resolveRecipient(
  op: SemanticOperation,
  requirements: AuthoringRequirements,
): string | undefined {
  const wanted = namedRecipient(op, requirements);
  if (wanted.includes('{{')) return wanted;
  const name = wanted.trim();
  const input = requirements.inputs.find(
    name ? (one) => one.name === name || one.id === name : namesRecipient,
  );
  return input ? inputReference(input) : name || undefined;
}

/** What the planner has to mend before a message can go to the recipient. */
export function recipientQuestion(
  { id }: SemanticOperation,
  recipient: string | undefined,
  channel: Channel,
): CompileQuestion | undefined {
  const isKnown =
    recipient && (channel === 'slack' || recipient.includes('{{') || parseAddressList(recipient)?.length);
  if (isKnown) return undefined;
  const fault = recipient
    ? `writes to "${recipient}", which is no address`
    : 'does not say whom it writes to';
  return {
    id: 'recipient_missing',
    prompt: `Op "${id}" ${fault}. Put the ${channel === 'slack' ? 'channel' : 'address'} into its toolArgs as "to". If the owner has not given one, ask them.`,
    target: { operationId: id },
    audience: 'planner',
  };
}
