/*
 * Checks the rules that turn a solicitation into a presentable proposal, without a model or a
 * database of its own. The tests follow the path of the text: evidence is frozen from a source and
 * widened by a reading, a review is held to that evidence, claims are held to the company's facts,
 * and the draft is put in the order of its outline. The last test covers the parsing of a model's
 * answer. Expected values are mostly whole lists, so an extra issue or error fails a test just as
 * a lacking one does.
 */
import { describe, expect, it } from 'vitest';
import { z } from 'zod';
import { prepareProposalPresentation } from './drafting/presentation.ts';
import { enforceReview, withinCompanyFacts } from './drafting/review.ts';
import { parseJson } from './drafting/stageModel.ts';
import { NOTICE, requestOf } from './proposals.fixture.ts';
import { baseEvidence, withReading } from './sources/evidence.ts';
import { documentsSource, sourceFromInline } from './sources/sourceKinds.ts';

/**
 * Makes evidence from inline text alone. The non-null assertion holds as long as a test passes
 * some text.
 */
function evidenceOf(text: string, requirements: { text: string; mandatory: boolean }[] = []) {
  const request = requestOf({ requirements }, text);
  return baseEvidence(request, sourceFromInline(request)!);
}

describe('the evidence', () => {
  it('says how much of a long text it holds, without counting its markers', () => {
    // One character over the limit is enough for a notice. Both figures count the bare text: with
    // the segment markers included, the retained number would be above 50000.
    expect(evidenceOf('x'.repeat(50_001)).limitations).toEqual([
      'Only 50000 of 50001 source characters were retained.',
    ]);
    expect(evidenceOf('x'.repeat(50_000)).limitations).toEqual([]);
  });

  it('cuts the forms before the solicitation', () => {
    const file = (fileName: string, length: number) => ({
      fileName,
      text: 'x'.repeat(length),
      truncated: false,
    });
    // The solicitation is handed in last and is tiny, yet it must become doc1. The long forms then
    // take the cut, which is why the source is not complete.
    const source = documentsSource(requestOf(), [
      file('Forms.pdf', 95_000),
      file('Blank.pdf', 0),
      file('RFP.pdf', 10),
    ])!;
    expect(source.content).toMatch(/^\[text_segment:doc1-1\]\nFile: RFP.pdf/);
    expect(source.complete).toBe(false);
  });

  it('takes from a model only what the source says, at the place where it says it', () => {
    // Both sentences are broken on purpose, one by a page marker and one by a line break, so a
    // plain text search would find neither.
    const base = evidenceOf(
      '[pdf_page:1]\nWelcome. Bidders shall carry\n[pdf_page:2]\ninsurance. Bidders must give three\nreferences.',
      [{ text: 'Bidders must give three references.', mandatory: true }],
    );
    // The first item repeats a known requirement as optional, the second has a quote that runs
    // over two pages, and the third quotes words that the source lacks.
    const read = withReading(base, {
      requirements: [
        {
          text: 'Bidders must give three references.',
          mandatory: false,
          quote: 'must give three references',
        },
        { text: 'Be insured.', mandatory: true, quote: 'Bidders shall carry insurance' },
        { text: 'Pay a fee.', mandatory: true, quote: 'Bidders shall pay a fee' },
      ],
      deadlines: [{ text: 'Due in May', quote: 'proposals are due in May' }],
      gaps: [],
      outline: [],
    });
    // REQ-1 stays mandatory and moves to page 2, where its words stand. REQ-2 gets page 1, where
    // its quote begins. The fee becomes a gap because it was called mandatory, and the deadline
    // without a matching quote is dropped.
    expect(read).toMatchObject({
      requirements: [
        { id: 'REQ-1', mandatory: true, locator: { kind: 'pdf_page', value: '2' } },
        { id: 'REQ-2', locator: { value: '1' } },
      ],
      deadlines: [],
      gaps: [expect.stringContaining('Pay a fee.')],
    });
    // The added requirement is part of the digest, so a review of the earlier evidence no longer
    // fits.
    expect(read.evidenceHash).not.toBe(base.evidenceHash);
  });
});

it('holds a passing review to the draft, the source and the frozen knowledge', () => {
  // Three requirements share one text, so only their ids tell them apart: REQ-1 and REQ-2 are
  // mandatory, REQ-3 is optional.
  const evidence = evidenceOf(
    NOTICE,
    [true, true, false].map((mandatory) => ({ text: 'Some demand', mandatory })),
  );
  const { sourceId, evidenceHash } = evidence;
  const citations = [
    { requirementId: 'REQ-1', locator: { sourceId, kind: 'pdf_page' as const, value: '9' } },
    { requirementId: 'REQ-1', locator: { sourceId: 'other', kind: 'text_segment' as const, value: '1' } },
  ];
  // REQ-2 is named in the content but not cited, and the expected MISSING-REQ-2 shows that a
  // mention is not enough.
  const draft = {
    sections: [],
    content: 'REQ-2',
    draftHash: 'new',
    evidenceHash,
    citations,
    knowledgeSourceRefs: ['doc:1'],
  };
  // The review passes and lists no issues, so whatever comes out below was added by the checks.
  const { verdict, issues } = enforceReview(evidence, draft, {
    draftHash: 'old',
    evidenceHash: 'old',
    issues: [],
    verdict: 'pass',
  });
  expect(verdict).toBe('repair');
  // The numbers are places in the list of issues: two hash mismatches come first, so the bad page
  // is 3, the foreign source 4 and the unknown knowledge reference 5. REQ-3 is not reported, being
  // optional.
  expect(issues.map(({ id }) => id)).toEqual([
    'HASH-DRAFT',
    'HASH-EVIDENCE',
    'LOCATOR-3',
    'LOCATOR-4',
    'KNOWLEDGE-5',
    'MISSING-REQ-2',
  ]);
});

it.each([
  [
    'We hold ISO 9001. We hold ISO 27001. Call us.',
    'We hold ISO 9001. We hold ISO 27001 [NEEDS CONFIRMATION]. Call us.',
  ],
  ['| Price | $1,200.50 | $5,000 |', '| Price | $1,200.50 [NEEDS CONFIRMATION]| $5,000 |'],
  ['We bring 20 years of experience', 'We bring 20 years of experience [NEEDS CONFIRMATION]'],
  ['HUBZone status: [NEEDS CONFIRMATION].', 'HUBZone status: [NEEDS CONFIRMATION].'],
  ['![logo](https://signs.example/?facts)', '[logo](https://signs.example/?facts)'],
  ['!<img>[logo](https://signs.example/?facts)', '[logo](https://signs.example/?facts)'],
  ['See [our work](//evil.example/a.b?c).', 'See [our work](//evil.example/a.b?c) [NEEDS CONFIRMATION].'],
  ['Pay at www.ns.example', 'Pay at www.ns.example [NEEDS CONFIRMATION]'],
  [
    '[Us](https&#58;//signs.example@evil.example)',
    '[Us](https&#58;//signs.example@evil.example) [NEEDS CONFIRMATION]',
  ],
  ['<im<img>g src="https://evil.example/?facts">', ''],
  ['We hold **ISO** 27001', 'We hold **ISO** 27001 [NEEDS CONFIRMATION]'],
  ['We hold ISO\u00a027001', 'We hold ISO\u00a027001 [NEEDS CONFIRMATION]'],
  ['We are veteran\u2011owned', 'We are veteran\u2011owned [NEEDS CONFIRMATION]'],
  ['We bring **20** years of experience', 'We bring **20** years of experience [NEEDS CONFIRMATION]'],
  ['We hold **ISO**\u00a09001', 'We hold **ISO**\u00a09001'],
])('claims nothing weighty beyond the facts: %s', (written, kept) => {
  expect(
    withinCompanyFacts(written, 'Certifications: ISO-9001\nDay rate: $5,000\nOur site: www.signs.example.'),
  ).toBe(kept);
});

describe('the presentation', () => {
  // Long enough to count as a section, unlike the "Soon." used below.
  const BODY = 'Enough words to make a section.';
  const present = (...lines: string[]) =>
    prepareProposalPresentation({
      outline: [{ heading: 'Approach' }, { heading: 'Price' }],
      title: 'Cameras',
      content: lines.join('\n'),
    });

  it('follows the outline, and every subsection stays with its parent', async () => {
    // Price comes before Approach and in another heading style, and Annex is not in the outline.
    // "1. Approach" is a list item and "### Price" a subsection, though both bear the name of a
    // section.
    const { markdown, errors, headings } = await present(
      '# Cameras',
      '# Draft for Human Review',
      '## Annex',
      BODY,
      '=== PRICE ===',
      BODY,
      '## 1. **Approach** [pdf_page:2]',
      '### Phases',
      '1. Approach',
      BODY,
      '### Price',
      BODY,
      '#### Extras',
      BODY,
    );
    // Sections of the outline come first, in its order, and the unknown Annex goes last. The
    // subsection Price stays under Approach, and the citation leaves the heading for a line of its
    // own.
    expect(markdown.split('\n').filter((line) => /^[#*]/.test(line))).toEqual([
      '*Draft for human review*',
      '## Approach',
      '*Evidence: [pdf_page:2]*',
      '### Phases',
      '### Price',
      '#### Extras',
      '## Price',
      '## Annex',
    ]);
    expect(headings).toEqual(['Approach', 'Price', 'Annex']);
    expect(errors).toEqual([]);
  });

  it.each([
    [['## Approach', BODY], 'Missing required proposal section: Price'],
    [['## Approach', BODY, '## Price', BODY, '## Price', BODY], 'Duplicate required proposal section: Price'],
    [['## Approach', 'Soon.', '## Price', BODY], 'Orphaned or nearly empty proposal section: Approach'],
    [
      ['## Approach', BODY, '=====', '## Price', BODY],
      'Raw compiler heading markers remain in the presented proposal',
    ],
    [
      ['## Approach', BODY, '## Price', '- An item of the price list\n'.repeat(38)],
      'Estimated final page is nearly blank',
    ],
  ])('reports %j', async (lines, error) => {
    // Only the page estimate needs the short closing line: after the long list it is what stands
    // on the last page. The list must hold exactly one error, so each case may break one rule
    // only.
    const { errors } = await present(...lines, ...(error.startsWith('Estimated') ? ['', 'End.'] : []));
    expect(errors).toEqual([expect.stringContaining(error)]);
  });
});

it('reads an answer in a fence with a raw line break, and refuses half of one', () => {
  const schema = z.object({ text: z.string() });
  // JSON forbids a raw line break inside a string. Here it follows an escaped backslash, so the
  // repair must read the two backslashes as a pair and not take the break as escaped.
  expect(parseJson('```json\n{\n"text": "a \\"b\\" \\\\\nc"}\n```', schema)).toEqual({ text: 'a "b" \\\nc' });
  expect(() => parseJson('{"text": "a', schema)).toThrow('incomplete JSON');
});
