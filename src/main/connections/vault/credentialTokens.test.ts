/*
 * Checks that credential references survive writing and parsing, and that replacement touches just
 * those with a value.
 */
import { expect, test } from 'vitest';
import { formatCredentialRef, parseCredentialToken, replaceCredentialTokens } from './credentialTokens.ts';

test.each([
  { name: 'bank', field: 'password' },
  { name: 'mcp:svc:sam.gov', field: 'apiKey' },
  { name: 'my.site', field: 'login.name' },
])('a reference to $name and $field survives being written', (ref) => {
  const token = formatCredentialRef(ref);
  expect(parseCredentialToken(token)).toEqual(ref);
  // One trailing space is enough to make the text no longer exactly one reference.
  expect(parseCredentialToken(`${token} `)).toBeNull();
});

test('values replace references, and one without a value stays', () => {
  const text = 'https://{{credential:bank.user}}:{{credential:bank.password}}@host/{{credential:bank}}';
  // `$&` and `$'` are special in a replacement string, but a replacer function's result is
  // inserted literally.
  const replaced = replaceCredentialTokens(text, ({ field }) => (field === 'user' ? "$&$'" : null));
  expect(replaced).toBe("https://$&$':{{credential:bank.password}}@host/{{credential:bank}}");
});
