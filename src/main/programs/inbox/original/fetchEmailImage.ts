/** Fetches what a stranger's mail names. Its address is judged as written, as resolved and as connected, at every hop. */
import { request as httpRequest, type Agent, type IncomingMessage } from 'node:http';
import { request as httpsRequest } from 'node:https';
import { isIP } from 'node:net';
import { agentForStranger, isPrivateAddress, lookUpWith, resolveAll } from '#main/lib/index.ts';
import { checkedImage, type CheckedImage } from './checkedImage.ts';
import { EMAIL_IMAGE_LIMITS } from './limits.ts';

const HEADERS = {
  'User-Agent': 'Mozilla/5.0 (compatible; Tavrin)',
  Accept: 'image/png,image/jpeg,image/gif,image/webp,image/bmp;q=0.9',
};

/** Null whatever went wrong. Nothing is logged: an image's address tells who reads which mail. */
export const fetchEmailImage = (raw: string): Promise<CheckedImage | null> => follow(raw).catch(() => null);

async function follow(raw: string): Promise<CheckedImage | null> {
  const deadline = Date.now() + EMAIL_IMAGE_LIMITS.imageDeadlineMs;
  let url = imageAddressOf(raw);
  for (let hops = 0; url && hops <= EMAIL_IMAGE_LIMITS.redirects; hops++) {
    const response = await requestEmailImage(url, await agentForStranger(url, publicAddresses), deadline);
    const { statusCode = 0, headers } = response;
    if (statusCode === 200 && Number(headers['content-length'] ?? 0) <= EMAIL_IMAGE_LIMITS.bytes) {
      return readImage(response, deadline);
    }
    response.destroy();
    const redirects = statusCode >= 300 && statusCode < 400;
    url = redirects && headers.location ? imageAddressOf(headers.location, url) : null;
  }
  return null;
}

async function readImage(body: AsyncIterable<Buffer>, deadline: number): Promise<CheckedImage | null> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of body) {
    length += chunk.length;
    // Leaving the loop ends the connection.
    if (length > EMAIL_IMAGE_LIMITS.bytes || Date.now() > deadline) return null;
    chunks.push(chunk);
  }
  return checkedImage(Buffer.concat(chunks));
}

function imageAddressOf(raw: string, base?: URL): URL | null {
  const url = URL.parse(raw, base?.href);
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password || url.port) return null;
  // An address in figures is never looked up, so it is judged here.
  const host = url.hostname.replace(/^\[|\]$/g, '');
  return isIP(host) && isPrivateAddress(host) ? null : url;
}

async function publicAddresses(host: string): Promise<string[]> {
  const addresses = await resolveAll(host);
  if (addresses.length > 0 && !addresses.some(isPrivateAddress)) return addresses;
  throw Object.assign(new Error(`Not a public address: ${host}`), { code: 'ENOTPUBLIC' });
}

const publicLookup = lookUpWith(publicAddresses);

function requestEmailImage(url: URL, agent: Agent | false, deadline: number): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const request = (url.protocol === 'https:' ? httpsRequest : httpRequest)(
      url,
      { headers: HEADERS, agent, lookup: publicLookup, timeout: EMAIL_IMAGE_LIMITS.timeoutMs },
      resolve,
    );
    const abort = (reason: string) => request.destroy(new Error(reason));
    const timer = setTimeout(abort, Math.max(0, deadline - Date.now()), 'Image fetch took too long').unref();
    request.on('socket', (socket) => {
      const checkPeer = () => {
        // A company's proxy is inside, as it should be.
        if (!agent && isPrivateAddress(socket.remoteAddress ?? '')) abort('Not a public address');
      };
      // Ahead of the listener that writes the request.
      if (socket.connecting) socket.prependOnceListener('connect', checkPeer);
      else checkPeer();
    });
    request.on('timeout', () => abort('Image fetch timed out'));
    request.on('error', reject);
    request.on('close', () => {
      clearTimeout(timer);
      // A server that switches protocols brings neither an answer nor an error.
      reject(new Error('The connection closed'));
    });
    request.end();
  });
}
