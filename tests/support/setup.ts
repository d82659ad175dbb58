import { loadDrizzleAsCommonJs } from '../../src/main/db/loadDrizzleAsCommonJs.ts';
import { provideIdleAreas } from './idleAreas.ts';
import { waitPatiently } from './waitPatiently.ts';

process.env.LOG_LEVEL ??= 'silent';
process.env.TAVRIN_BROWSER_LOOPBACK_ONLY = '1';
process.env.TAVRIN_AUTO_CONNECT = '0';
// Each application asks the login shell for its PATH. Whatever a developer's own shell starts with, such as managers of
// versions that wait for each other, would run once for each of them.
process.env.SHELL = '/bin/sh';
loadDrizzleAsCommonJs();
provideIdleAreas();
waitPatiently();
