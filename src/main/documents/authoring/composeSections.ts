/**
 * Puts one section's text into a document that is written section by section. It works on the blocks: through
 * markdown the other sections would lose their paragraphs, colours and sourced claims.
 */
import { markdownToDocument } from '#main/lib/index.ts';
import { type Block, blockSelfText } from '#shared/documents/index.ts';
import { generateId } from '#shared/ids.ts';
import type { OutlineSection } from '#shared/schemas/artifact.ts';

const SECTION_LEVEL = 2;
const DEEPEST_LEVEL = 6;

const normalForm = (text: string): string =>
  text
    .replace(/[#*_`~]/g, '')
    .replace(/\s+/g, ' ')
    .trim()
    .toLowerCase();

/** Models repeat the title although they are told that it is added for them. */
export function stripLeadingSectionHeading(body: string, title: string): string {
  const [opening = '', heading = ''] = /^\s*#{1,6}[ \t]([^\n]*)(?:\s*\n)?/.exec(body) ?? [];
  return normalForm(title) && normalForm(heading) === normalForm(title) ? body.slice(opening.length) : body;
}

const levelOf = ({ type, props }: Block): number =>
  type === 'heading' ? Number(props.level ?? 1) : Infinity;

const isEmptyLine = (block: Block): boolean =>
  block.type === 'paragraph' &&
  block.children.length === 0 &&
  Array.isArray(block.content) &&
  block.content.length === 0;

interface Placed {
  /** The heading and what stands under it. */
  own: Block[];
  /** What follows under headings of no section: added or renamed by the owner. It stays behind this one. */
  following: Block[];
}

/**
 * `sections` are in their order, with the statuses from before this draft. Nothing but the target's earlier
 * draft is left out; `replacesText` says whether there was one.
 */
export function composeSections(
  prior: Block[],
  sections: OutlineSection[],
  target: OutlineSection,
  markdown: string,
): { blocks: Block[]; replacesText: boolean } {
  const written = sections.filter(({ status }) => status !== 'pending');
  // Equal titles take their headings in order; a section not yet drafted gets only one that is left over.
  const unplaced = target.status === 'pending' ? [...written, target] : written;
  const placed = new Map<string, Placed>();
  const opening: Block[] = [];
  let [current, following] = [opening, opening];
  for (const block of prior) {
    if (levelOf(block) <= SECTION_LEVEL) {
      const title = levelOf(block) === SECTION_LEVEL ? normalForm(blockSelfText(block)) : null;
      const section = unplaced.find(({ id, title: own }) => !placed.has(id) && normalForm(own) === title);
      if (section) {
        [current, following] = [[], []];
        placed.set(section.id, { own: current, following });
      } else {
        current = following;
      }
    }
    current.push(block);
  }

  // What is written in one piece, such as a letter, has no headings of its own sections.
  if (sections.length === 1 && !placed.has(target.id)) {
    const { blocks } = markdownToDocument(stripLeadingSectionHeading(markdown, target.title));
    const isRedraft = target.status !== 'pending';
    const kept = isRedraft || prior.every(isEmptyLine) ? [] : prior;
    return { blocks: [...kept, ...blocks], replacesText: isRedraft };
  }

  const [heading = headingOf(target.title), ...earlier] = placed.get(target.id)?.own ?? [];
  // What stands under a section that was never drafted is the owner's.
  const kept = target.status === 'pending' ? earlier : [];
  placed.set(target.id, {
    own: [heading, ...kept, ...bodyOf(stripLeadingSectionHeading(markdown, target.title))],
    following: placed.get(target.id)?.following ?? [],
  });
  const body = sections.flatMap(({ id }) => [
    ...(placed.get(id)?.own ?? []),
    ...(placed.get(id)?.following ?? []),
  ]);
  return {
    blocks: opening.every(isEmptyLine) ? body : [...opening, ...body],
    replacesText: earlier.length > kept.length,
  };
}

function headingOf(title: string): Block {
  const content = [{ type: 'text' as const, text: title, styles: {} }];
  return { id: generateId(), type: 'heading', props: { level: SECTION_LEVEL }, content, children: [] };
}

/** Its headings move below the section's own, or the next draft would take them for the start of another. */
function bodyOf(markdown: string): Block[] {
  const { blocks } = markdownToDocument(markdown);
  const shift =
    SECTION_LEVEL + 1 - blocks.reduce((top, block) => Math.min(top, levelOf(block)), SECTION_LEVEL + 1);
  return blocks.map((block) =>
    block.type === 'heading'
      ? { ...block, props: { ...block.props, level: Math.min(levelOf(block) + shift, DEEPEST_LEVEL) } }
      : block,
  );
}
