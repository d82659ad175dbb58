/*
 * Drives createHiddenPages with a real browser and judges the pages by the bytes of their PDFs and
 * images. Both tests share one browser, which starts with the first page and is stopped after the
 * last test.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { PipeTransport } from 'puppeteer-core/internal/node/PipeTransport.js';
import { afterAll, expect, test, vi } from 'vitest';
import { createHiddenPages } from './hiddenPages.ts';

const pages = createHiddenPages({ browserPath: process.env.TAVRIN_BROWSER ?? '/usr/bin/chromium' });
afterAll(() => pages.stop());

const redSquare = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 320 200"><rect width="320" height="200" fill="red"/></svg>',
)}`;

test('content becomes a PDF and an image, without script and without network', async () => {
  // Holds the path of each request that gets through, so a failure names the element that leaked.
  const asked: string[] = [];
  const server = createServer((request, response) => {
    asked.push(request.url ?? '');
    response.end('<h1>from the network</h1>');
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose, so the port is known only once the server listens.
  await new Promise((resolve) => server.once('listening', resolve));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  const page = await pages.openHiddenPage();
  await page.setHtml(`<!doctype html>
    <link rel="stylesheet" href="${origin}/style"><link rel="preconnect" href="${origin}">
    <style>@import url(${origin}/import); body { background: url(${origin}/background) }</style>
    <img src="${redSquare}"><img src="${origin}/image"><iframe src="${origin}/frame"></iframe>
    <object data="${origin}/object"></object>
    <script>document.body.innerHTML = ''; fetch('${origin}/script')</script>
    <meta http-equiv="refresh" content="0;url=${origin}/refresh">`);
  const pdf = Buffer.from(await page.pdf({ format: 'Letter', landscape: true, footerHtml: '<b>1</b>' }));
  const png = Buffer.from(await page.png({ width: 320, height: 200, scale: 2 }));
  // Without the margin the image fills the whole picture, so it must equal a plain red page. A
  // blocked or late image would leave it white.
  await page.setHtml(`<style>* { margin: 0 }</style><img width="320" height="200" src="${redSquare}">`);
  const image = await page.png({ width: 320, height: 200 });
  await page.setHtml('<body style="background: red">');
  expect(image).toEqual(await page.png({ width: 320, height: 200 }));
  await page.close();
  server.close();

  expect(asked).toEqual([]);
  expect(pdf.subarray(0, 5).toString()).toBe('%PDF-');
  // Letter is 8.5 by 11 inches, at 72 points each 612 by 792; landscape swaps them.
  expect(pdf.toString('latin1')).toMatch(/MediaBox \[0 0 792 612\]/);
  // A PNG holds its width at byte 16 and its height at byte 20: 320 and 200, doubled by the scale.
  expect([png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual([640, 400]);
});

test('a report full of photos reaches the browser whole, in messages that it can take', async () => {
  const page = await pages.openHiddenPage();
  await page.setHtml('<body style="background: teal">');
  const expected = await page.png({ width: 40, height: 30 });
  // The spy still sends; it sits on the prototype because the transport is made out of the test's
  // reach.
  const sent = vi.spyOn(PipeTransport.prototype, 'send');
  // Five million characters make two pieces of at most 4,000,000. The comment closes in the
  // second, so a lost piece would cost the colour.
  await page.setHtml(`<!--${'photo'.repeat(1_000_000)}--><body style="background: teal">`);
  expect(Math.max(...sent.mock.calls.map(([message]) => message.length))).toBeLessThan(4_500_000);
  sent.mockRestore();
  expect(await page.png({ width: 40, height: 30 })).toEqual(expected);
  await page.close();
});
