export { initAutoUpdater } from './autoUpdater.ts';
