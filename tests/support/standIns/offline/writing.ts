/*
 * Plays the model through the stages of drafting a document, a deck or a spreadsheet. The opening
 * words of the system prompt select an entry of ANSWERS, which builds its reply from fixed tables
 * and a few details taken from the prompt. Objects are sent as JSON text and strings as they are.
 * No state is kept: the deck's writer, for one, gets its outline back inside the prompt.
 */
import type { ModelRequest } from '../modelStandIns.ts';
import { getDefaultTheme } from '#shared/slides/index.ts';
import type { SlideOutline } from '#shared/schemas/generation.ts';

/**
 * Takes at most eight words of the request's first line.
 */
const titleOf = (request: string): string => request.split('\n')[0]?.split(/\s+/).slice(0, 8).join(' ') ?? '';

/**
 * Each row is a title, a description, and then any number of key points.
 */
const SECTIONS = [
  ['Where we stand', 'The situation today', 'What works', 'What is missing'],
  ['What we propose', 'The plan and its steps', 'The first step', 'What it needs'],
  ['Next steps', 'Who does what, and when', 'The decision', 'The dates'],
];
/**
 * Each row is a layout, a title, and then the key points. The layout decides in slideMarkdown how
 * many of the points are shown.
 */
const SLIDES = [
  ['title-slide', 'The quarter in brief', 'What worked, and what comes next'],
  ['content', 'What went well', 'Quotes went out the same day', 'Repeat orders grew', 'Less rework'],
  ['two-column', 'Where the time goes', 'Quotes by hand', 'Quotes from a price list'],
  ['quote', 'The lesson', 'A quick answer wins the order.'],
  ['closing', 'Next steps', 'Agree on the price list', 'Meet again in a month'],
];
const COLUMNS = [
  { field: 'customer', headerName: 'Customer', type: 'text', width: 200 },
  { field: 'amount', headerName: 'Amount', type: 'currency', width: 110 },
  { field: 'due', headerName: 'Due', type: 'date', width: 130 },
  { field: 'accepted', headerName: 'Accepted', type: 'boolean', width: 100 },
];
/**
 * The keys must match the field names in COLUMNS.
 */
const ROWS = [
  { customer: 'Harbour Bakery', amount: 1240, due: '2027-01-12', accepted: true },
  { customer: 'Linden Dental', amount: 860.5, due: '2027-01-19', accepted: false },
  { customer: 'Mill Road Garage', amount: 3150, due: '2027-02-02', accepted: false },
];

function slideMarkdown({ layout, title, keyPoints }: SlideOutline['slides'][number]): string {
  // The first point is the subtitle of a title slide and the text of a quote, and those two
  // layouts drop the rest.
  const [first = '', ...rest] = keyPoints;
  const bullets = (points: string[]) => points.map((point) => `- ${point}`).join('\n');
  if (layout === 'title-slide') return `<!-- _class: title -->\n# ${title}\n## ${first}`;
  if (layout === 'quote') return `<!-- _class: quote -->\n# ${title}\n> ${first}`;
  if (layout === 'content' || layout === 'closing') return `# ${title}\n${bullets(keyPoints)}`;
  // Any other layout falls through to two columns: the first point goes under Today, the others
  // under Next. For "Where the time goes" that puts "Quotes by hand" on one side and "Quotes from
  // a price list" on the other.
  return `<!-- _class: two-col -->\n# ${title}\n### Today\n- ${first}\n### Next\n${bullets(rest)}`;
}

/** By the words with which the system prompt opens. */
const ANSWERS: Record<string, (prompt: string) => string | object> = {
  'You prepare a writer': () => 'no specific workspace context found',
  "Decide whether the owner's writing intent": () => ({
    questions: [{ question: 'Who will read it?', options: ['A customer', 'The team'] }],
  }),
  'You are a document planning assistant': (prompt) => ({
    name: titleOf(prompt),
    audience: /^A: (.*)/m.exec(prompt)?.[1] ?? 'A customer',
    tone: 'Friendly and concise',
    estimatedLength: '1 page',
    purpose: 'To agree on what happens next.',
  }),
  'You are a document outline planner': () => ({
    sections: SECTIONS.map(([title, description, ...keyPoints], at) => ({
      id: `part-${at}`,
      title,
      description,
      keyPoints,
    })),
  }),
  'You are a professional writer drafting': (prompt) =>
    `This is about ${/Now write section .*?"(.*)"/.exec(prompt)?.[1]?.toLowerCase()}.\n\nAs said before, a stand-in wrote this on your computer.`,
  'You are an editor performing a COHERENCE pass': (prompt) => {
    // Each drafted section ends with an "As said before" paragraph, so the pass has something to
    // find. The first one stays and the later ones are removed: three sections give two edits. The
    // pattern depends on the wording in the drafting answer above.
    const repeats = [...prompt.matchAll(/^\[(.+?)\] paragraph: As said before/gm)].slice(1);
    return { edits: repeats.map(([, id]) => ({ op: 'remove_blocks', ids: [id], reason: 'A repetition' })) };
  },
  'You are a presentation design assistant': (prompt) => {
    // The theme's id is passed on as presetId, beside the palette and fonts of the same theme.
    const { id: presetId, palette, fontHeading, fontBody } = getDefaultTheme();
    return {
      name: titleOf(prompt),
      audience: 'The team',
      tone: 'Plain and upbeat',
      slideCount: SLIDES.length,
      visualStyle: { palette, fontHeading, fontBody, mood: 'calm', presetId },
    };
  },
  'You are a presentation outline planner': () => ({
    slides: SLIDES.map(([layout, title, ...keyPoints], order) => ({
      id: `slide-${order}`,
      title,
      keyPoints,
      layout,
      order,
    })),
  }),
  'You are a presentation writer': (prompt) =>
    (JSON.parse(prompt) as { outline: SlideOutline }).outline.slides.map(slideMarkdown).join('\n\n---\n\n'),
  'You are a spreadsheet planning assistant': (prompt) => ({
    name: titleOf(prompt),
    sheets: [{ name: 'Quotes', columns: COLUMNS }],
    rowEstimate: ROWS.length,
  }),
  'You are a spreadsheet data generator': () => ({
    sheets: [{ name: 'Quotes', columns: COLUMNS, rows: ROWS }],
  }),
};

/** Plans and writes a document, a deck or a spreadsheet for "Draft with AI…". Nothing for other questions. */
export function answerAsWriter({ prompt, body }: Pick<ModelRequest, 'prompt' | 'body'>): string | undefined {
  const sent = JSON.stringify(body);
  // The first opening found in the body wins. When none is found, the optional chain skips the
  // call as well, and the answer stays undefined.
  const answer = Object.entries(ANSWERS).find(([opening]) => sent.includes(`"${opening}`))?.[1](prompt);
  return typeof answer === 'object' ? JSON.stringify(answer) : answer;
}
