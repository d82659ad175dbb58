/*
 * Bundles eight durability test processes with the main config, then prints the build's wall time
 * beside the processor time of this whole process, both in milliseconds.
 */
import { build } from 'vite';
const t=performance.now();
const input = ['outboxProcess','rfpScanProcess','authoringProcess','postingProcess','cardReplyProcess','engineProcess','chatProcess','roomRequestProcess'].map((n)=>`tests/durability/${n}.ts`);
await build({ configFile: 'vite.main.config.ts', logLevel: 'warn', build: { ssr: true, outDir: '.cache/durability', rolldownOptions: { input } } });
const u=process.cpuUsage();
console.log('wall',Math.round(performance.now()-t),'cpu',Math.round((u.user+u.system)/1000));
