/*
 * Bundles five MCP servers in one build, keyed by server name because every entry is called
 * main.ts, and prints wall and processor milliseconds.
 */
import { build } from 'vite';
const t=performance.now();
const input = Object.fromEntries(['google-workspace','quickbooks','rfp-apis','finance-apis','microsoft-365'].map((n)=>[n,`src/main/mcp-servers/${n}/main.ts`]));
await build({ configFile: 'vite.main.config.ts', logLevel: 'error', build: { ssr: true, outDir: '.cache/servers', rolldownOptions: { input } } });
const u=process.cpuUsage();
console.log('wall',Math.round(performance.now()-t),'cpu',Math.round((u.user+u.system)/1000));
