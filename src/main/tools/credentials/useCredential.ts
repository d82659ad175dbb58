import { formatCredentialRef, getNamedCredential, listNamedCredentials } from '#main/connections/index.ts';
import type { AgentTask } from '#main/contracts/agents.ts';
import { auditTrail } from '#main/db/index.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { trimmedText } from '../support/inputText.ts';
import { findCredentials, resolveCredentialField } from './findCredential.ts';

/**
 * Hands out references, never values: the value is put in when a tool runs that was given the reference,
 * and only for a destination that the owner approved.
 */
export const useCredential: ToolDefinition = {
  name: 'use_credential',
  description:
    'Get a credential that the owner has saved, by its name. The answer holds a reference for each field, ' +
    'such as {{credential:NAME.password}}, not the secret itself. Pass the reference on exactly as it stands ' +
    'wherever the secret belongs in the arguments of another tool: it is replaced when that tool runs.',
  inputSchema: {
    type: 'object',
    properties: {
      name: { type: 'string', description: 'The name of the credential' },
      field: { type: 'string', description: 'One field, such as "password". Leave it out for all of them.' },
    },
    required: ['name'],
  },
  sideEffects: 'internal_read',
  sideEffectClass: 'write',
  riskLevel: 'high',
  reliability: 'idempotent_read',
  userOnlyInputs: [],
  async execute(input, { workspaceId, task }) {
    const name = trimmedText(input.name);
    const field = trimmedText(input.field);
    if (!name) return { error: 'name is required' };
    return field ? oneField(workspaceId, task, name, field) : allFields(workspaceId, task, name);
  },
};

function oneField(workspaceId: string, task: AgentTask, name: string, field: string) {
  const found = resolveCredentialField(workspaceId, name, field);
  if (!found) return { error: `Credential "${name}" field "${field}" not found` };
  const { storageName, value } = found;
  recordAccess(workspaceId, task, storageName, field);
  return { [field]: handOut(task, storageName, field, value) };
}

function allFields(workspaceId: string, task: AgentTask, name: string) {
  const [found] = findCredentials(workspaceId, name);
  if (!found) return { error: `Credential "${name}" not found` };
  const { home, storageName } = found;
  recordAccess(workspaceId, task, storageName);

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
  task.secretsAccessed.set(value, `[REDACTED:${name}.${field}]`);
  return formatCredentialRef({ name, field });
}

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
