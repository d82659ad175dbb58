import { loadDrizzleAsCommonJs } from '../../src/main/db/loadDrizzleAsCommonJs.ts';
import { provideIdleAreas } from './idleAreas.ts';

process.env.LOG_LEVEL ??= 'silent';
loadDrizzleAsCommonJs();
provideIdleAreas();
