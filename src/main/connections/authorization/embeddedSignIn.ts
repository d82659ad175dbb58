/*
 * Connects a built-in integration by one of two routes. Where the template names a sign-in tool of
 * the server, the server is brought up first, the tool is asked for an address and that page is
 * opened. Otherwise the ordinary OAuth sign-in runs, and the server is brought up only after the
 * tokens are stored.
 */
import { desktop } from '#main/contracts/desktop.ts';
import { mcpBridge } from '../bridge/theBridge.ts';
import { resultText } from '../bridge/clientCalls.ts';
import { isServerAuthIntegration } from '#shared/integrationTemplate.ts';
import { templateFor } from '../catalog/integrationCatalog.ts';
import { announceConnected, bringUp, settingUp } from '../setup/bringUp.ts';
import { requireConnection, updateConnection } from '../setup/connectionRow.ts';
import { requireBuiltinSignIn, signInWithOwnClient } from './oauthSignIn.ts';

/** Signs the owner in to a built-in integration without asking for anything first, and connects it. */
export async function startEmbeddedOAuth(connectionId: string): Promise<number> {
  const template = templateFor(connectionId);
  if (template?.serverAuth && isServerAuthIntegration(template))
    return signInThroughServer(connectionId, template.serverAuth.toolName);
  return signInWithOwnClient(
    requireBuiltinSignIn(connectionId, 'This sign-in is only supported for built-in integrations'),
  );
}

/** The server has a tool that gives the address of its own sign-in page. */
async function signInThroughServer(connectionId: string, toolName: string): Promise<number> {
  const { config } = requireConnection(connectionId);
  updateConnection(connectionId, { status: 'connecting' });
  return settingUp(connectionId, async () => {
    const toolCount = await bringUp(connectionId, config);
    const said = resultText(await mcpBridge.callTool(connectionId, toolName, {}));
    // Takes the first web address in the tool's text, up to whitespace, a quote or an angle
    // bracket. Without one no page opens, and the connection is announced all the same.
    const address = /https?:\/\/[^\s"'<>]+/.exec(said)?.[0];
    if (address) await desktop.openExternal(address);
    announceConnected(connectionId, toolCount);
    return toolCount;
  });
}
