export type { RunningTavrin } from './openTavrin.ts';
export { runTavrin } from './runTavrin.ts';
export { startTavrin, type StartOptions } from './startTavrin.ts';
