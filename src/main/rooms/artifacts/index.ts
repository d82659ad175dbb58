export { publishRoomArtifact } from './publishRoomArtifact.ts';
export { getRoomArtifactForRun, listRoomArtifacts, readRoomArtifactForRevision } from './roomArtifacts.ts';
