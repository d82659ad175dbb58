import { loadDrizzleAsCommonJs } from '../../src/main/db/loadDrizzleAsCommonJs.ts';

process.env.LOG_LEVEL ??= 'silent';
loadDrizzleAsCommonJs();
