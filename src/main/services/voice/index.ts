export { createLiveSession } from './createLiveSession.ts';
export { transcribeAudio } from './transcribeAudio.ts';
