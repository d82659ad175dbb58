/*
 * Answers an agent's request for a saved credential, either for one field or for all of them. Both
 * paths look up the name under which the credential is really stored, record the access and pass
 * each value through handOut, which registers it for masking on the task before a reference is
 * built. Failures come back as an error in the answer and are not thrown.
 */
import { z } from 'zod';
import { formatCredentialRef, getNamedCredential, listNamedCredentials } from '#main/connections/index.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import { auditTrail } from '#main/db/index.ts';
import { defineTool } from '../registry/defineTool.ts';
import { requiredText, textOrEmpty } from '../support/parseInput.ts';
import { findCredentials, resolveCredentialField } from './findCredential.ts';

/**
 * Hands out references, never values: the value is put in when a tool runs that was given the reference,
 * and only for a destination that the owner approved.
 */
export const useCredential = defineTool({
  name: 'use_credential',
  description:
    'Use a password or key that the owner has saved. You get a reference for each field, such as {{credential:NAME.password}}. Write it where the secret belongs in the arguments of another tool, which is then called with the secret itself.',
  input: z.object({
    name: requiredText,
    field: textOrEmpty.describe('Such as "password". Leave it out for all of them'),
  }),
  sideEffects: 'internal_read',
  riskLevel: 'high',
  reliability: 'idempotent_read',
  userOnlyInputs: [],
  run: ({ name, field }, { workspaceId, task }) =>
    field ? oneField(workspaceId, task, name, field) : allFields(workspaceId, task, name),
});

/**
 * Tries every credential that the name may mean until one has a value for the field. When none
 * has, nothing is recorded.
 */
function oneField(workspaceId: string, task: AgentTask, name: string, field: string) {
  const found = resolveCredentialField(workspaceId, name, field);
  if (!found) return { error: `Credential "${name}" field "${field}" not found` };
  const { storageName, value } = found;
  recordAccess(workspaceId, task, storageName, field);
  return { [field]: handOut(task, storageName, field, value) };
}

/**
 * Looks at the first match only, so fields of different credentials are never mixed.
 */
function allFields(workspaceId: string, task: AgentTask, name: string) {
  const [found] = findCredentials(workspaceId, name);
  if (!found) return { error: `Credential "${name}" not found` };
  const { home, storageName } = found;
  // Recorded before any value is read, so a request that ends with no readable fields still leaves
  // an entry.
  recordAccess(workspaceId, task, storageName);

  // Listed by home and not by workspaceId, since the match may be one that the owner keeps for all
  // workspaces.
  const stored = listNamedCredentials(home).find((credential) => credential.name === storageName);
  const readable = (stored?.fields ?? []).flatMap((field) => {
    const value = getNamedCredential(home, storageName, field);
    return value ? [[field, handOut(task, storageName, field, value)] as const] : [];
  });
  if (readable.length === 0) return { error: `Credential "${name}" has no readable fields` };
  return Object.fromEntries(readable);
}

/** From now on the task's events and traces show a label where the value turns up. */
function handOut(task: AgentTask, name: string, field: string, value: string): string {
  task.secretsAccessed ??= new Map();
  // Keyed by the value: if two fields hold the same one, the label of the later field stays.
  task.secretsAccessed.set(value, `[REDACTED:${name}.${field}]`);
  return formatCredentialRef({ name, field });
}

/**
 * Takes names and no value, so the secret can't reach the audit trail. The objectName is
 * "bank.password" for one field and "bank" for all.
 */
function recordAccess(workspaceId: string, task: AgentTask, name: string, field?: string): void {
  auditTrail.auditLenient(workspaceId, {
    action: 'credential.access',
    outcome: 'success',
    objectType: 'credential',
    objectId: name,
    objectName: field ? `${name}.${field}` : name,
    runId: task.runId ?? null,
    sessionId: task.sessionId ?? null,
    trigger: 'agent',
    details: field ? { field, scope: 'single_field' } : { scope: 'all_fields' },
  });
}
