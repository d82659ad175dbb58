export { readRoomMoments } from './composeRoomMoments.ts';
export { countStagedBySource } from './scanMoments.ts';
export { dismissRoomBackgroundCard, dismissRoomSourcesCard, pinRoomSourcesCard } from './statusMoments.ts';
export type { MomentFacts } from './templates.ts';
