import { sameSecret, seal } from './secrets.ts';

const lifetimeSeconds = 60 * 60;
const header = encode({ alg: 'HS256', typ: 'JWT' });

function encode(part: object): string {
  return Buffer.from(JSON.stringify(part)).toString('base64url');
}

/** A signed JWT that names its owner and is good for an hour. */
export function issueAccessToken(key: Buffer, personId: string, now: number): string {
  const issuedAt = Math.floor(now / 1000);
  const content = `${header}.${encode({ sub: personId, iat: issuedAt, exp: issuedAt + lifetimeSeconds })}`;
  return `${content}.${seal(key, content)}`;
}

/** The id of the token's owner, or null when the token was not issued here or is out of date. */
export function readAccessToken(key: Buffer, token: string, now: number): string | null {
  const [head, payload, signature, ...rest] = token.split('.');
  if (head !== header || !payload || !signature || rest.length > 0) return null;
  if (!sameSecret(signature, seal(key, `${head}.${payload}`))) return null;
  const { sub, exp } = JSON.parse(Buffer.from(payload, 'base64url').toString()) as {
    sub: string;
    exp: number;
  };
  return exp * 1000 > now ? sub : null;
}
