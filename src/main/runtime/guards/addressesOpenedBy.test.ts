/*
 * Runs calls of one connection's tool through the guard and compares the addresses found, which
 * depend on the declared effect and on how each text is written.
 */
import { expect, test } from 'vitest';
import { addressesOpenedBy } from './addressesOpenedBy.ts';

const MILL = 'https://mill.example/offer';

// Text after a line break stays with its address unless every part has a scheme of its own. A link
// in a letter does not count, but a picture does, since showing it fetches it.
test.each([
  ['a page', 'external_read', { url: MILL }, [MILL]],
  ['a page with more behind it', 'external_read', { url: `${MILL}\n4711` }, [`${MILL}\n4711`]],
  ['several pages', 'external_read', { urls: `${MILL}\n//mill.example/` }, [MILL, 'https://mill.example/']],
  ['a name below a website', 'external_read', { host: 'a4711.mill.example' }, ['https://a4711.mill.example']],
  ['a computer by its number', 'external_write', { endpoint: '1.2.3.4:80/x' }, ['https://1.2.3.4:80/x']],
  ['words and a file', 'external_read', { query: 'flour, see prices.csv', version: '1.2' }, []],
  ['a letter with a link', 'external_send', { to: 'a@b.org', body: `See ${MILL}` }, []],
  ['a letter with a picture', 'external_send', { to: 'a@b.org', html: `<img src="${MILL}">` }, [MILL]],
  ['a note with a picture', 'external_write', { text: `![](${MILL})` }, [MILL]],
] as const)('what opens with %s', (_, sideEffects, input, opened) =>
  expect(addressesOpenedBy({ name: 'mcp_a_use', sideEffects, input })).toEqual(opened),
);
