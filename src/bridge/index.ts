export { bridgeScripts, RELAY_BINDING, RELAY_WORLD, type BridgeValues } from './bridgeScripts.ts';
export { bridgeChannels, windowChannels } from './channels.ts';
export type { DesktopApi } from './desktopApi.ts';
