/*
 * Compares the fields of one template with each other and with the prescribed callback ports, and
 * returns the contradictions as sentences. It collects them and does not stop at the first, so a
 * caller can report them together.
 */
import {
  isRemoteIntegration,
  isServerAuthIntegration,
  type IntegrationTemplate,
} from '#shared/integrationTemplate.ts';

const REMOTE_ONLY = ['remoteUrl', 'remoteProtocol', 'oauthClientId', 'clientMetadataUrl'] as const;

/** Where a template contradicts itself; empty when it is sound. */
export function validateTemplate(
  template: IntegrationTemplate,
  callbackPorts: Readonly<Record<string, number>>,
): string[] {
  const { oauthCallbackPort } = template;
  const isRemote = isRemoteIntegration(template);
  const problems: string[] = [];
  // Takes the condition that should hold, and notes the problem when it does not.
  const check = (isSound: boolean, problem: string) => {
    if (!isSound) problems.push(problem);
  };

  if (isRemote) {
    check(Boolean(template.remoteUrl), 'remote integrations must set remoteUrl');
    check(Boolean(template.remoteProtocol), 'remote integrations must set remoteProtocol');
  } else {
    for (const field of REMOTE_ONLY) {
      // Tests for truth, so an empty string counts as not set.
      check(!template[field], `non-remote integrations must not set ${field}`);
    }
  }
  check(
    !template.oauthRedirectUrl || oauthCallbackPort !== undefined,
    'oauthRedirectUrl requires oauthCallbackPort',
  );
  check(
    oauthCallbackPort === undefined || Boolean(template.hasEmbeddedOAuth || template.oauth),
    'oauthCallbackPort requires OAuth support (hasEmbeddedOAuth or oauth config)',
  );
  check(isRemote || !template.oauthClientId, 'oauthClientId is only valid for remote integrations');
  check(
    !isServerAuthIntegration(template) || Boolean(template.serverAuth?.toolName),
    'server-auth integrations require serverAuth.toolName',
  );
  // Undefined for an id without a prescribed port, and then any port passes. With 47863 listed for
  // 'quickbooks', that template must state exactly this number; leaving it out is a problem too.
  const expectedPort = callbackPorts[template.id];
  check(
    expectedPort === undefined || oauthCallbackPort === expectedPort,
    `oauthCallbackPort must be ${expectedPort} for ${template.id}`,
  );
  return problems;
}
