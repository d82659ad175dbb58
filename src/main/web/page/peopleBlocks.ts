/** Pages that present a team scatter each person over several lines. Here each becomes one bullet. */
import { HEADING_RE, isNoiseLine } from './markdownQuality.ts';

export const EMPTY_LINK_LINE_RE = /^\[\s*\]\(([^)\s]*)[^)]*\)$/;
/** Other links are not kept with a person, since the bullet calls them "LinkedIn". */
const PROFILE_URL_RE = /^https?:\/\/(?:[\w-]+\.)?linkedin\.com\//i;
/**
 * Reads `[![alt](picture)](target)`: the first group is the alt text, the second the outer target,
 * not the address of the picture.
 */
const IMAGE_LINK_CARD_RE = /\[\s*!\[([^[\]\n]*)\]\([^)\n]*\)\s*\]\(([^)\s]*)[^)\n]*\)/g;
const GENERIC_ALT_RE = /^(?:linked ?in|image|img|photo|picture|avatar|profile|headshot)\b|\b(?:icon|logo)$/i;
const ROLE_KEYWORD_RE =
  /\b(?:ceo|cfo|coo|cto|cmo|vp|chief|(?:co-?)?founder|president|director|manager|officer|partner|head|lead|engineer|designer|developer|analyst|advis[eo]r|consultant|associate|assistant|specialist|coordinator|owner|principal|chair(?:man|woman)?|counsel|scientist|accountant)\b/i;
const HONORIFIC_RE = /^(?:Dr|Mr|Ms|Mrs|Prof)\.\s+\S/;
const OPEN_ON_RE = /^open on /i;
const MIN_TEAM_SIZE = 3;

/**
 * isPersonBullet recognises people by the pieces written here, `- **`, `** — ` and `([LinkedIn](`,
 * so both must change together.
 */
const bullet = (name: string, role?: string, profile?: string): string =>
  `- **${name}**${role ? ` — ${role}` : ''}${profile ? ` ([LinkedIn](${profile}))` : ''}`;

/** A picture that links to a profile names its person in the text that stands in for it. */
export const replaceProfileCards = (markdown: string): string =>
  markdown.replace(IMAGE_LINK_CARD_RE, (card, alt: string, url: string) => {
    if (!PROFILE_URL_RE.test(url)) return card;
    const name = alt.trim();
    return !name || GENERIC_ALT_RE.test(name) ? '' : `\n${bullet(name, undefined, url)}\n`;
  });

/**
 * The order matters: a title such as "Dr." settles it before the role words are tried, while
 * "Sales Director" has the shape of a name and is turned down only by its keyword.
 */
function looksLikePersonName(line: string): boolean {
  if (line.length < 3 || line.length > 80 || line.includes('|') || isNoiseLine(line)) return false;
  if (/^(?:https?:|open on |(?:contact|submit|email|message)\b)/i.test(line)) return false;
  if (HONORIFIC_RE.test(line)) return true;
  if (ROLE_KEYWORD_RE.test(line)) return false;
  // The first pattern wants capitals throughout, as in "J.P. O'Neil"; the second looks only at the
  // start, so "Ann Lee, CPA" passes too.
  return /^[A-Z][\w'.-]*(?:\s+[A-Z][\w'.-]*)+$/.test(line) || /^[A-Z][a-z]+\s+[A-Z][a-z]+/.test(line);
}

const looksLikeRole = (line: string): boolean =>
  line !== '' &&
  line.length <= 120 &&
  !/^(?:https?:|open on |\[)/i.test(line) &&
  !HEADING_RE.test(line) &&
  !isNoiseLine(line) &&
  !looksLikePersonName(line);

/** Leaves out blank lines. */
export function structurePeopleBlocks(lines: readonly string[]): string[] {
  const kept: string[] = [];
  const at = (index: number) => lines[index]?.trim() ?? '';
  let pendingUrl: string | undefined;
  for (let i = 0; i < lines.length; i++) {
    const line = at(i);
    if (!line) continue;
    // A profile link stands above its person. It lasts until the next line that is not blank,
    // whatever that line is, so it cannot slip to someone further down.
    const profile = pendingUrl;
    const target = EMPTY_LINK_LINE_RE.exec(line)?.[1];
    pendingUrl = target && PROFILE_URL_RE.test(target) ? target : undefined;
    if (target !== undefined || isNoiseLine(line)) continue;

    const next = at(i + 1);
    if (!looksLikePersonName(line)) {
      kept.push(line.startsWith('- **') ? line : (lines[i] ?? ''));
    } else if (looksLikeRole(next)) {
      kept.push(bullet(line, next, profile));
      // Skips what went into the bullet: "Ann Lee", "Sales Director", "Open on …" become `- **Ann
      // Lee** — Sales Director`, and the loop goes on after the third line.
      i += OPEN_ON_RE.test(at(i + 2)) ? 2 : 1;
    } else if (OPEN_ON_RE.test(next)) {
      kept.push(bullet(line));
      i += 1;
    } else {
      kept.push(bullet(line, undefined, !next || isNoiseLine(next) ? profile : undefined));
    }
  }
  return kept;
}

const isPersonBullet = (line: string): boolean =>
  line.startsWith('- **') &&
  (line.includes('([LinkedIn](') || ROLE_KEYWORD_RE.test(line.split('** — ')[1] ?? ''));

/** Says what a list of people is, where no heading stands above it. */
export function ensureTeamHeading(lines: string[]): string[] {
  if (lines.filter(isPersonBullet).length < MIN_TEAM_SIZE) return lines;
  const first = lines.findIndex(isPersonBullet);
  // Any heading above the first person is enough. toSpliced() copies, so the caller's array stays
  // as it was.
  return lines.slice(0, first).some((line) => HEADING_RE.test(line))
    ? lines
    : lines.toSpliced(first, 0, '## Team');
}
