/*
 * Gathers the variables and extra arguments with which the server of a built-in integration is
 * started. They are laid down in layers, and a later layer replaces a variable of the same name:
 * the sign-in client first, then the form's fields, stored credentials, the data file and, for
 * QuickBooks, the token broker. Missing required input ends it with an error meant for the owner.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { getAppConfig } from '#main/config/index.ts';
import { NeedsOwnerError } from '../errors/errorFacts.ts';
import { readSignInClient } from '../../authorization/signInClient.ts';
import type { IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { getConnectionCredential } from '../../vault/connectionCredentials.ts';
import { quickbooksBroker } from '../../account/quickbooksTokenBroker.ts';
import { resolveEmbeddedEnv, signInClientEnv } from '../signIn/oauthClients.ts';

export interface BuiltinInputs {
  env: Record<string, string>;
  extraArgs: string[];
}

/** What the owner entered for an integration and its sign-in, as its server takes them. */
export async function readBuiltinInputs(
  connectionId: string,
  template: IntegrationTemplate,
): Promise<BuiltinInputs> {
  const client = readSignInClient(connectionId);
  const env: Record<string, string> = {
    ...resolveEmbeddedEnv(template.id, process.env, client),
    ...signInClientEnv(template.id, client),
  };
  const extraArgs: string[] = [];
  for (const field of [...(template.credentialFields ?? []), ...(template.configFields ?? [])]) {
    // An empty stored value counts as missing too, so the default takes its place.
    const value = getConnectionCredential(connectionId, field.key) || field.defaultValue;
    if (!value) {
      if (field.required) throw new NeedsOwnerError(`${template.name} needs a value for "${field.label}".`);
      continue;
    }
    if (field.isArgument) extraArgs.push(value);
    else env[field.key] = value;
  }

  const stored = { ...template.credentialEnv };
  // The token is stored under the same name as the variable that carries it.
  if (template.oauth) stored[template.oauth.tokenField] = template.oauth.tokenField;
  for (const [variable, credential] of Object.entries(stored)) {
    const value = getConnectionCredential(connectionId, credential);
    if (value) env[variable] = value;
  }

  if (template.dataFile) {
    // Each connection has a folder of its own, so two of the same integration don't share data.
    // Only the folder is created here, not the file.
    const folder = join(getAppConfig().userDataDir, 'connections', connectionId);
    await mkdir(folder, { recursive: true, mode: 0o700 });
    env[template.dataFile.variable] = join(folder, template.dataFile.name);
  }
  if (template.id === 'quickbooks') {
    const { url, token } = await quickbooksBroker.ensureQuickbooksTokenBroker();
    env.TAVRIN_TOKEN_BROKER_URL = url;
    env.TAVRIN_TOKEN_BROKER_TOKEN = token;
  }
  return { env, extraArgs };
}
