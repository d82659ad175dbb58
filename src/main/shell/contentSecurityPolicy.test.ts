/*
 * Checks the two content policies that the window is under: the one `contentSecurityPolicy` builds
 * and the one written into `index.html`. Both are cut into lists of sources by directive and held
 * to the same expectations, and separate tests cover picture hosts, the development server and the
 * recognition of the app's own addresses.
 */
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { frameUrl } from '#shared/frameUrls.ts';
import { isAppDocumentUrl } from './appDocument.ts';
import { contentSecurityPolicy } from './contentSecurityPolicy.ts';

const page = readFileSync(new URL('../../renderer/index.html', import.meta.url), 'utf8');
/**
 * The pattern expects `content` to follow directly after the policy's name in the tag, with only
 * white space between them.
 */
const policies = {
  'the response': contentSecurityPolicy({}),
  'the page itself': /Content-Security-Policy"\s+content="([^"]*)"/.exec(page)?.[1] ?? '',
};

/**
 * The space after the directive's name keeps `script-src` from matching `script-src-elem`. From
 * `img-src 'self' data:` this gives `'self'` and `data:`; a directive that is absent gives an
 * empty list.
 */
const sourcesOf = (policy: string, directive: string): string[] =>
  policy
    .split('; ')
    .find((part) => part.startsWith(`${directive} `))
    ?.split(' ')
    .slice(1) ?? [];

const originOf = (url: string) => new URL(frameUrl(url)).origin;

// Both are in force at once, so what one of them forgets is not shown.
it.each(Object.entries(policies))(
  'lets the window show what is its own by the policy of %s',
  (_name, policy) => {
    // Further sources are allowed here, while scripts and objects below must match exactly, so any
    // addition there fails the test.
    expect(sourcesOf(policy, 'img-src')).toEqual(
      expect.arrayContaining([
        "'self'",
        'data:',
        'tavrin-file:',
        'tavrin-attachment:',
        'tavrin-email-image:',
      ]),
    );
    expect(sourcesOf(policy, 'frame-src')).toEqual(
      expect.arrayContaining([originOf('tavrin-file:///a'), originOf('tavrin-preview://a')]),
    );
    expect(sourcesOf(policy, 'connect-src')).toContain(originOf('tavrin-file:///a'));
    expect(sourcesOf(policy, 'script-src')).toEqual(["'self'"]);
    expect(sourcesOf(policy, 'object-src')).toEqual(["'none'"]);
  },
);

// Below the domains of account pictures, strangers run scripts that see what is asked of them.
it('takes pictures from the hosts of account pictures only, never from a whole domain', () => {
  // Only the page's policy is examined, because the built one admits `https:` as a whole for
  // pictures and the narrower of the two decides.
  const remote = sourcesOf(policies['the page itself'], 'img-src').filter((source) =>
    /^http|\*/.test(source),
  );
  expect(remote.filter((source) => !/^https:\/\/(lh\d|avatars)\.[a-z]+\.com$/.test(source))).toEqual([]);
});

it('admits the scripts of a development server, and no others', () => {
  const policy = contentSecurityPolicy({ devServerUrl: 'http://localhost:5173/' });
  // The origin carries no trailing slash, unlike the address passed in.
  expect(sourcesOf(policy, 'script-src')).toEqual([
    "'self'",
    'http://localhost:5173',
    "'unsafe-inline'",
    "'unsafe-hashes'",
  ]);
  expect(sourcesOf(policy, 'connect-src')).toContain('ws://localhost:5173');
});

// The second address merely begins with the app's host name, so comparing prefixes would wrongly
// accept it. The last one cannot be parsed and must give `false` instead of throwing.
it.each([
  ['https://app.tavrin.invalid/rooms?a#b', true],
  ['https://app.tavrin.invalid.example.com/', false],
  ['http://app.tavrin.invalid/', false],
  ['file:///etc/passwd', false],
  ['about:blank', false],
  ['no address', false],
])('takes %s for its own page: %s', (url, expected) => {
  expect(isAppDocumentUrl(url, { pageOrigin: 'https://app.tavrin.invalid' })).toBe(expected);
});
