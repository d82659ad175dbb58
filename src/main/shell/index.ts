export type { RunningTavrin } from './openTavrin.ts';
export { runTavrin } from './runTavrin.ts';
export { startTavrin } from './startTavrin.ts';
