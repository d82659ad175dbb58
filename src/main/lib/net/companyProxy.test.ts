import { spawn } from 'node:child_process';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { startCompanyProxy } from '#tests/support/standIns/companyProxy.ts';

/**
 * The child gets its program as text, so it needs the module's full path.
 */
const module = fileURLToPath(new URL('./companyProxy.ts', import.meta.url));

/** In a process of its own, since Node decides at its start whether it goes by a proxy. */
const program = `
  const { askProxyOnce } = await import(${JSON.stringify(module)});
  await askProxyOnce();
  const plain = await fetch('http://shop.example/', { method: 'POST', body: 'x' });
  const secure = await fetch('https://shop.example/').catch(() => 'failed');
  console.log(await plain.text(), secure);
  setTimeout(() => process.exit(), 500);`;

test('a proxy that hangs up is asked once', async () => {
  const asked = await startCompanyProxy('by proxy', { hangsUp: true });
  const child = spawn(process.execPath, ['--input-type=module', '-e', program], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  expect(await text(child.stdout)).toBe('by proxy failed\n');
  // The child lives on for 500 ms after printing, so a client that kept asking would add further
  // entries for port 443.
  expect(asked).toEqual(['http://shop.example/', 'shop.example:443']);
});
