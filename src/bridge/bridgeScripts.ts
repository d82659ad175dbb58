import { PROCEDURE_CHANNEL } from '#shared/procedureChannel.ts';
import { bridgeChannels, windowChannels } from './channels.ts';
import { exposeBridge } from './exposeBridge.ts';
import { hideBrowser } from './hideBrowser.ts';
import { startRelay } from './startRelay.ts';

export type BridgeValues = Record<string, string | boolean>;

/** Name of the relay's own world and of the binding that exists only there. */
export const RELAY_WORLD = 'tavrin-relay';
export const RELAY_BINDING = 'tavrinPost';

const names = {
  binding: RELAY_BINDING,
  handshake: 'tavrin-bridge',
  bridgeChannels,
  windowChannels,
  procedureChannel: PROCEDURE_CHANNEL,
};

export type BridgeSetup = typeof names & { values: BridgeValues; developerTools: boolean };

/** The two scripts that run before the page, in this order: the relay's, then the page's own. */
export function bridgeScripts(
  values: BridgeValues,
  { developerTools }: { developerTools: boolean },
): { relay: string; page: string } {
  const setup = JSON.stringify({ ...names, values, developerTools } satisfies BridgeSetup);
  // The functions have no types left by now, so their text is a script as it stands.
  const call = (script: (setup: BridgeSetup) => void) => `(${script.toString()})(${setup});`;
  return { relay: call(startRelay) + call(hideBrowser), page: call(exposeBridge) };
}
