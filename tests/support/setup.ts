import { loadDrizzleAsCommonJs } from '../../src/main/db/loadDrizzleAsCommonJs.ts';
import { provideIdleAreas } from './idleAreas.ts';
import { waitPatiently } from './waitPatiently.ts';

process.env.LOG_LEVEL ??= 'silent';
process.env.TAVRIN_BROWSER_LOOPBACK_ONLY = '1';
process.env.TAVRIN_AUTO_CONNECT = '0';
loadDrizzleAsCommonJs();
provideIdleAreas();
waitPatiently();
