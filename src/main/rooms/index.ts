export { roomTools } from './roomTools.ts';
export { provideRooms, recoverRooms, startRoomWork } from './startRooms.ts';
