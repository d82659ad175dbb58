/*
 * Checks how a raw company record is repaired, which facts an accepted record yields, and which
 * options stay picked after a click. Two tables hold the inputs with the results expected of them.
 */
import { expect, it } from 'vitest';
import { normalizeRoomSetupCompany, rfpCompanyFacts } from './companyRecord.ts';
import { toggleRoomSetupChoice } from './setupCards.ts';

// Spellings that mean the same merge into one value, and a blank text disappears without being
// reported. Only unusable values are named in the third column; a raw value that is no record
// gives an empty company and names nothing.
it.each([
  [{ certifications: [' hubzone', '8(A)', 'HUBZone'] }, { certifications: ['hubzone', '8a'] }, []],
  [{ certifications: ['None of these'], products: ' ' }, { certifications: ['none'] }, []],
  [
    { dealBands: ['$100k - 1m', '$100K—1M'], minDaysToRespond: '14' },
    { dealBands: ['$100K–1M'], minDaysToRespond: 14 },
    [],
  ],
  [
    { products: 'Shop signs', dealBands: ['$7'], minDaysToRespond: '10' },
    {},
    ['products', 'dealBands', 'minDaysToRespond'],
  ],
  ['signs', {}, []],
])('repairs the company record %j', (raw, company, dropped) => {
  expect(normalizeRoomSetupCompany(raw)).toEqual({ company, dropped });
});

it('makes facts of an accepted record', () => {
  const facts = rfpCompanyFacts({
    certifications: ['8a', 'none'],
    dealBands: ['$1M–5M'],
    noBidsUnderFloor: true,
    minDaysToRespond: 30,
  });
  // With "none" in the list, "8a" yields no fact of its own.
  expect(facts.map(({ name }) => name)).toEqual([
    'Holds no registrations or set-aside certifications',
    'Contract sizes worth a bid: $1M–5M; nothing under $50,000',
    'Needs at least 30 days to respond to a bid',
  ]);
});

it.each([
  [['WOSB'], '8(a)', ['8(a)', 'WOSB']],
  [['8(a)', 'WOSB'], 'WOSB', ['8(a)']],
  [['8(a)', 'WOSB'], 'None of these', ['None of these']],
  [['None of these'], 'WOSB', ['WOSB']],
])('with %j picked, a click on %s leaves %j', (selected, option, picked) => {
  expect(toggleRoomSetupChoice(selected, option, ['8(a)', 'WOSB', 'None of these'])).toEqual(picked);
});
