import type { RequestListener } from 'node:http';
import { Transformer } from '@napi-rs/image';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { startCompanyProxy } from '#tests/support/standIns/companyProxy.ts';
import { PNG, useImageHosts } from '#tests/support/standIns/imageHosts.ts';
import { checkedImage } from './checkedImage.ts';
import { fetchEmailImage } from './fetchEmailImage.ts';
import { EMAIL_IMAGE_LIMITS, EMAIL_IMAGE_MAX_FRAMES } from './limits.ts';

const hosts = useImageHosts();
const SHOP = 'http://shop.example';

describe('fetching an image', () => {
  it('follows a few redirects, and believes the bytes rather than the server', async () => {
    // Port 80 is the default for http, so the URL parser drops it and the rule against ports does
    // not apply. The loop allows one request more than the limit of redirects, so exactly that
    // many succeed and one more gives null.
    const after = (redirects: number) => fetchEmailImage(`${SHOP}:80${'/to/'.repeat(redirects)}/logo`);
    expect(await after(EMAIL_IMAGE_LIMITS.redirects)).toEqual({
      mimeType: 'image/png',
      bytes: PNG,
      pixels: 1,
    });
    expect(await after(EMAIL_IMAGE_LIMITS.redirects + 1)).toBeNull();
    expect(await fetchEmailImage('http://[2606:2800:220:1::1]/logo')).not.toBeNull();
  });

  it.each([
    '127.0.0.1',
    '2130706433',
    '0x7f.1',
    '169.254.169.254',
    '100.64.0.1',
    '[::1]',
    '[::ffff:127.0.0.1]',
    '[64:ff9b::a00:1]',
    '[2001:0000:4136::1]',
    '[fe80::1]',
    'shop.example:8443',
    'me@shop.example',
    'router.example',
    'mixed.example',
    'localhost',
  ])('makes no connection to %s, named or redirected to', async (host) => {
    expect(await fetchEmailImage(`http://${host}/a`)).toBeNull();
    expect(await fetchEmailImage(`${SHOP}/to/http://${host}/a`)).toBeNull();
    // The one connection belongs to the redirect; the direct call made none.
    expect(hosts.dialled).toEqual(['shop.example']);
  });

  it('sends nothing over a connection that ended up at a private address', async () => {
    expect(await fetchEmailImage('http://rerouted.example/a')).toBeNull();
    // The host was dialled, but the peer is checked on connecting, before the request is written,
    // so no request arrived.
    expect(hosts).toMatchObject({ dialled: ['rerouted.example'], requests: [] });
  });

  // Each route spoils one thing. The large body gives no length and is padded with zeros to one
  // byte over the limit, so only counting while reading can stop it. The body cut short has 38 of
  // 99 promised bytes and reads as a BMP of 1 by 1, so the break in the connection has to be what
  // refuses it.
  it.each<[string, RequestListener]>([
    ['a part of an image', (_, response) => response.writeHead(206).end(PNG)],
    ['a redirect to nowhere', (_, response) => response.writeHead(302).end(PNG)],
    ['a redirect to a file', (_, response) => response.writeHead(302, { Location: 'file:///a.png' }).end()],
    ['a drawing, which can hold a script', (_, response) => response.end('<svg xmlns="x"/>')],
    ['too large a length', (_, response) => response.writeHead(200, { 'Content-Length': 1e9 }).write(PNG)],
    ['too large a body', (_, response) => response.write(Buffer.concat([PNG], EMAIL_IMAGE_LIMITS.bytes + 1))],
    [
      'a body cut short',
      ({ socket }) => socket.end(`HTTP/1.1 200 OK\r\nContent-Length: 99\r\n\r\nBM${'\x01\0\0\0'.repeat(9)}`),
    ],
    [
      'another protocol',
      ({ socket }) => socket.write('HTTP/1.1 101 x\r\nConnection: upgrade\r\nUpgrade: x\r\n\r\n'),
    ],
  ])('refuses %s', async (_, route) => {
    hosts.routes['/a'] = route;
    expect(await fetchEmailImage(`${SHOP}/a`)).toBeNull();
  });

  it("asks a company's proxy, but for nothing private", async () => {
    const asked = await startCompanyProxy(PNG);
    expect(await fetchEmailImage(`${SHOP}/logo`)).toMatchObject({ bytes: PNG });
    expect(await fetchEmailImage('http://router.example/logo')).toBeNull();
    // The private host must not even be named to the proxy.
    expect(asked).toEqual([`${SHOP}/logo`]);
  });

  it('gives up on a body that never ends', async () => {
    // `Date` stays real, so the check of the deadline in the reading loop does not fire; the
    // request's own timer has to end the fetch. The route moves the clock only once the first
    // bytes are written.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    hosts.routes['/a'] = (_, response) =>
      response.write(PNG, () => vi.advanceTimersByTime(EMAIL_IMAGE_LIMITS.imageDeadlineMs));
    expect(await fetchEmailImage(`${SHOP}/a`)).toBeNull();
  });
});

describe('measuring an image', () => {
  const drawn = (alpha: number) =>
    Transformer.fromRgbaPixels(new Uint8Array(30 * 20 * 4).fill(alpha), 30, 20);
  const hex = (text: string) => Buffer.from(text.replaceAll(' ', ''), 'hex');
  // A screen of 2 by 2 with two colours. `place` holds left, top, width and height, each with the
  // low byte first, so 0200 is 2.
  const gif = (frames: number, place = '0000 0000 0200 0200') =>
    hex(
      `474946383961 0200 0200 80 0000 000000ffffff ${`21f9 04 00000000 00 2c ${place} 00 02 02 4401 00`.repeat(frames)} 3b`,
    );

  // WebP appears three times because its size is read from three different layouts.
  it.each([
    ['png', () => drawn(255).pngSync()],
    ['jpeg', () => drawn(255).jpegSync()],
    ['bmp', () => drawn(255).bmpSync()],
    ['webp', () => drawn(255).webpSync()],
    ['webp', () => drawn(128).webpSync()],
    ['webp', () => drawn(128).webpLosslessSync()],
  ])('reads a real %s, and survives it cut anywhere', (type, encode) => {
    const bytes = Buffer.from(encode());
    expect(checkedImage(bytes)).toMatchObject({ mimeType: `image/${type}`, pixels: 600 });
    // Nothing is expected of the result: a read beyond the end would throw and fail the test.
    for (let length = 0; length < 300; length++) checkedImage(bytes.subarray(0, length));
  });

  // The height comes first: 2 high and 3 wide, so 6 pixels.
  const FRAME = 'ffc0 0011 08 0002 0003 03 0000';
  // The second GIF frame starts at 8 and is 2 wide, which widens the screen to 10 by 2. a00f is
  // 4000, so seven frames make 112 million pixels; 7017 is 6000, or 36 million in one. In the last
  // JPEG a jump by the length 000e would land on `FRAME` and report 6 pixels, missing the frame of
  // 65535 by 65535 before it.
  it.each([
    ['every frame of a GIF', gif(3), 12],
    ['a frame beyond the screen', gif(1, '0800 0000 0200 0200'), 20],
    ['too many frames', gif(EMAIL_IMAGE_MAX_FRAMES + 1), undefined],
    ['too many pixels in all frames', gif(7, '0000 0000 a00f a00f'), undefined],
    ['too many pixels in one', gif(1, '0000 0000 7017 7017'), undefined],
    ['too long a side', gif(1, '0000 0000 ffff 0100'), undefined],
    ['a JPEG with fill bytes', hex(`ffd8 ffff ${FRAME}`), 6],
    [
      'a JPEG that hides its real frame',
      hex(`ffd8 ff00 000e ffc0 0011 08 ffff ffff 03 0000 ${FRAME}`),
      undefined,
    ],
  ])('%s', (_, bytes, pixels) => expect(checkedImage(bytes)?.pixels).toBe(pixels));
});
