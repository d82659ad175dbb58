/** A port that browsers refuse to speak to: what is sent there ends before it has begun. */
const NOWHERE = 'http://127.0.0.1:1';

export const unwantedFeatures = [
  'AimEnabled',
  'AimServerEligibilityEnabled',
  'AimServerRequestOnStartupEnabled',
  'AutofillServerCommunication',
  'LensOverlay',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'OverscrollHistoryNavigation',
  'Translate',
  // Two more pages, which the browser loads beside each window for an address bar that nobody types in.
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxPopup',
];

/** Turn off the known services with which a browser calls its maker. */
export const noCallsHomeSwitches = [
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-component-update',
  '--disable-domain-reliability',
  '--disable-sync',
  '--allow-browser-signin=false',
  // These have no switch that turns them off.
  `--gaia-url=${NOWHERE}`,
  `--gcm-checkin-url=${NOWHERE}`,
  `--component-updater=url-source=${NOWHERE}`,
];

/** Only the names of this computer and of the given hosts resolve (`*.` stands for all below one). */
export function loopbackSwitches(reachableHosts: readonly string[] = []): string[] {
  const exceptions = ['localhost', '127.0.0.1', ...reachableHosts].map((host) => `EXCLUDE ${host}`);
  return [
    `--host-resolver-rules=MAP * ~NOTFOUND, ${exceptions.join(', ')}`,
    // A proxy would look names up in the browser's place.
    '--no-proxy-server',
  ];
}

/**
 * Switches that keep a browser from talking to anybody but this computer and the hosts named. Each version brings
 * new services that call their maker, so the known ones are switched off and no other name resolves.
 */
export const quietSwitches = (reachableHosts: readonly string[] = []): string[] => [
  ...loopbackSwitches(reachableHosts),
  ...noCallsHomeSwitches,
  `--disable-features=${unwantedFeatures.join()}`,
];
