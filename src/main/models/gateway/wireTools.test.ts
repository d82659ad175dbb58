import { expect, test } from 'vitest';
import { useModelStandIns } from '../models.fixture.ts';
import { llmGateway } from './llmGateway.ts';
import type { LLMTool } from './types.ts';

const { models } = useModelStandIns();

const text = { type: 'string' };

/** Schemas as servers write them, each of which some vendor refuses, and what the model must still be told. */
const awkward: [schema: Record<string, unknown>, told: unknown][] = [
  [{ type: 'object' }, { type: 'object', properties: {} }],
  [
    { properties: { id: text, name: text }, anyOf: [{ required: ['id'] }, { required: ['name'] }] },
    '{"anyOf":[{"required":["id"]},{"required":["name"]}]}',
  ],
  [
    {
      oneOf: [
        { type: 'object', properties: { do: { const: 'add' }, title: text }, required: ['do', 'title'] },
        { $ref: '#/$defs/drop' },
      ],
      $defs: { drop: { properties: { do: { const: 'drop' }, id: text }, required: ['do', 'id'] } },
    },
    { properties: { do: { anyOf: [{ const: 'add' }, { const: 'drop' }] }, title: text, id: text } },
  ],
  [
    { allOf: [{ properties: { id: text } }, { properties: { name: text } }] },
    { properties: { id: text, name: text } },
  ],
  [
    { properties: { $filter: text, top: text }, required: ['$filter', 'top'], additionalProperties: false },
    '{"properties":{"$filter":{"type":"string"}},"required":["$filter","top"]}',
  ],
  [
    {
      properties: {
        filters: { type: 'array', items: { properties: { values: { type: ['array', 'null'] } } } },
      },
    },
    { properties: { filters: { items: { properties: { values: { items: {} } } } } } },
  ],
  [
    { properties: { range: { type: 'array', items: [text, text] }, default: { type: 'array' } } },
    { properties: { range: { prefixItems: [text, text], items: {} }, default: { items: {} } } },
  ],
  [
    { properties: { top: { type: 'number', minimum: 0, exclusiveMinimum: true, required: true } } },
    { properties: { top: { type: 'number', exclusiveMinimum: 0 } } },
  ],
];

/**
 * The index in the name and the order of the list tie each tool to its row in awkward, where the
 * test later looks up what must be told.
 */
const tools = awkward.map(([inputSchema], index): LLMTool => ({
  name: `tool_${index}`,
  description: `Does ${index}.`,
  inputSchema,
}));

interface Offer {
  name: string;
  description: string;
  input_schema?: object;
  parameters?: object;
  parametersJsonSchema?: object;
}
interface Said {
  role?: string;
  content?: string | { text: string }[];
  parts?: { text: string }[];
}
interface Sent {
  tools: (Offer & { function?: Offer; functionDeclarations?: Offer[] })[];
  system?: Said['parts'];
  systemInstruction?: Said;
  messages?: Said[];
  contents?: Said[];
}

/**
 * Content is either a plain string or a list of pieces; the pieces are joined, so that a text
 * split in several compares equal to a whole one.
 */
const textOf = ({ content, parts }: Said) =>
  typeof content === 'string' ? content : (parts ?? content ?? []).map(({ text: piece }) => piece).join('');

/** What a vendor was told, whatever form it wants it in. */
function deskOf({ tools: offers, system, systemInstruction, messages = [], contents = [] }: Sent) {
  // A system prompt may come as a bare list of pieces, which is wrapped to look like a message, or
  // as a message already. With neither, it has to stand among the messages for the test to pass.
  const start = system ? { parts: system } : systemInstruction;
  return {
    tools: offers
      .flatMap((offer) => offer.functionDeclarations ?? offer.function ?? offer)
      .map(({ name, description, input_schema, parameters, parametersJsonSchema }) => ({
        name,
        description,
        schema: input_schema ?? parameters ?? parametersJsonSchema,
      })),
    said: [...(start ? [start] : []), ...messages, ...contents].map(textOf),
  };
}

test('every vendor takes the same desk, whatever schemas servers write', async () => {
  const desks = [];
  for (const model of ['claude-sonnet-5', 'gpt-6-sol', 'gemini-3.8-flash']) {
    models.reply('Yes');
    const messages = [{ role: 'user' as const, content: 'Who owes us money?' }];
    await Array.fromAsync(llmGateway.stream({ model, systemPrompt: 'Be brief.', messages, tools }));
    // The newest request is the one just made, as the stream was read to its end first.
    desks.push(deskOf(models.requests.at(-1)?.body as unknown as Sent));
  }
  const [desk] = desks;
  // Comparing with the first desk is enough: if all three equal it, they equal each other, and the
  // checks below need to look at one only.
  expect(desks).toEqual([desk, desk, desk]);
  expect(desk?.said).toEqual(['Be brief.', 'Who owes us money?']);
  for (const [index, [, told]] of awkward.entries()) {
    const { description, schema } = desk!.tools[index]!;
    // A string must turn up in the description, for rules that may not stand in the schema, such
    // as the property $filter. An object must be part of the schema: in the last row, minimum 0
    // with exclusiveMinimum true has to arrive as exclusiveMinimum 0.
    if (typeof told === 'string') expect(description).toContain(told);
    else expect(schema).toMatchObject(told as object);
  }
});

test('OpenAI is offered the first 128 tools, as it refuses more', async () => {
  models.reply('Yes');
  // Two more than the cap, all with the same plain schema, so that only their number matters. The
  // names tool_0 to tool_127 must arrive, in that order.
  const many = Array.from({ length: 130 }, (_, index) => ({ ...tools[0]!, name: `tool_${index}` }));
  const messages = [{ role: 'user' as const, content: 'Hi' }];
  await Array.fromAsync(llmGateway.stream({ model: 'gpt-6-sol', messages, tools: many }));
  expect(models.requests[0]?.tools).toEqual(many.slice(0, 128).map(({ name }) => name));
});
