export { publishRoomArtifact } from './publishRoomArtifact.ts';
export { listRoomArtifacts } from './roomArtifacts.ts';
