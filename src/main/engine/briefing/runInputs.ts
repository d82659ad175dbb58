import { credentialHome, getNamedCredential, replaceCredentialTokens } from '#main/connections/index.ts';
import { createLogger } from '#main/log/index.ts';
import { ROOM_RUN_INPUTS } from '#shared/rooms/roomRunInputs.ts';
import type { PlaybookParam } from '#shared/schemas/playbookParam.ts';
import { FELL_SHORT_INPUT_KEY, UNREAD_INPUT_KEY } from '#shared/schemas/runInputKeys.ts';
import { HELD_BACK_INPUT_KEY } from '#shared/schemas/runStatus.ts';
import { groundValue } from './grounding.ts';

const log = createLogger('run-inputs');

/** Beside those of rooms: what replaces a run's task, answers for its owner or ties it to somebody else's work. */
const OWN_NAMES = new Set([
  ...Object.keys(ROOM_RUN_INPUTS),
  HELD_BACK_INPUT_KEY,
  FELL_SHORT_INPUT_KEY,
  UNREAD_INPUT_KEY,
  'cardQuestion',
  'chainRehearsalRevision',
  'chainRehearsalSessionId',
  'quickTaskPrompt',
  'replyContext',
  'replyTools',
  'privateProposal',
  'proposalAnswer',
  'proposalRequest',
  'proposalRequestHash',
  'rfpBrief',
  'rfpConversationTurn',
  'rfpProposalOpportunityId',
  'rfpScanGroupId',
  'rfpScanId',
]);

/** What others may give to a run, and its agent needs to know. */
export const inputsOfOthers = (inputs: Readonly<Record<string, unknown>> = {}): Record<string, unknown> =>
  Object.fromEntries(Object.entries(inputs).filter(([name]) => !OWN_NAMES.has(name)));

type Param = Pick<PlaybookParam, 'name'> & Partial<Pick<PlaybookParam, 'kind' | 'value' | 'defaultValue'>>;

/**
 * What a run was given, with the playbook's own values in the gaps and their relative dates fixed.
 * A reference to a credential stays one: inputs are stored, shown and read by the model, and only a tool call
 * to an approved receiver gets the secret.
 */
export function prepareRunInputs(
  playbookInputs: readonly Param[] | null | undefined,
  rawInputs: Readonly<Record<string, unknown>> | undefined,
  workspaceId: string,
): Record<string, unknown> {
  const inputs = new Map(Object.entries(rawInputs ?? {}));
  const now = new Date();
  for (const { name, kind, value, defaultValue } of playbookInputs ?? []) {
    if (!name) continue;
    const own = kind === 'constant' ? (value ?? defaultValue) : defaultValue;
    const given = inputs.get(name) === undefined ? own : inputs.get(name);
    if (given !== undefined) inputs.set(name, groundValue(given, now));
  }
  for (const value of inputs.values()) {
    if (typeof value === 'string') warnOfMissingCredentials(value, workspaceId);
  }
  return Object.fromEntries(inputs);
}

function warnOfMissingCredentials(text: string, workspaceId: string): void {
  replaceCredentialTokens(text, ({ name, field }) => {
    if (!getNamedCredential(credentialHome(workspaceId, name) ?? workspaceId, name, field)) {
      log.warn({ name, field, workspaceId }, 'Run input references credential that is not in the vault');
    }
    return null;
  });
}
