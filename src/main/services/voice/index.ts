export { createLiveSession } from './createLiveSession.ts';
export { ensureMicAccess } from './ensureMicAccess.ts';
export { transcribeAudio } from './transcribeAudio.ts';
