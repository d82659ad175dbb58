const openingTag = (tag: string, end: string) => `<${tag}\\s+name="[^"]*"\\s*${end}>`;

const LEAKS = ['invoke', 'parameter'].flatMap((tag) => [
  new RegExp(`${openingTag(tag, '')}[\\s\\S]*?</${tag}>`, 'g'),
  new RegExp(openingTag(tag, '/?'), 'g'),
]);

/** Takes out the markup of tool calls that a model wrote into its answer. */
export const stripInvokeTags = (text: string): string =>
  LEAKS.reduce((cleaned, leak) => cleaned.replaceAll(leak, ''), text).trimStart();
