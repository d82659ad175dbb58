/**
 * How avatars are written down: "avatar:", a style, ":" and five colours for a drawn face, or any other text,
 * normally one emoji. Number and order of styles and palettes decide who gets which face, so neither may change.
 */

/** All of them are faces, so that an agent is one whatever its name gives it. */
export const AVATAR_STYLES = ['beam', 'fringe', 'glasses'] as const;
export type AvatarStyle = (typeof AVATAR_STYLES)[number];

export const STYLE_LABELS: Readonly<Record<AvatarStyle, string>> = {
  beam: 'Plain',
  fringe: 'Fringe',
  glasses: 'Glasses',
};

/** Five colours that go together, any of which can be the face. */
export const AVATAR_PALETTES = [
  { name: 'Orchard', colors: ['#6fa287', '#e8c07a', '#d98b6a', '#a9c7b5', '#cfd9a0'] },
  { name: 'Harbour', colors: ['#6d9db3', '#b9d3d6', '#e0a27c', '#8fbfb2', '#d9cfae'] },
  { name: 'Brick', colors: ['#d08a72', '#e6c3a5', '#8fb0a3', '#e2bd6e', '#b9a58f'] },
  { name: 'Meadow', colors: ['#a3b56c', '#dfe0b0', '#e0a874', '#7fae98', '#c9b98a'] },
  { name: 'Slate', colors: ['#93a6ad', '#c9d3d2', '#cfae7c', '#a3bdb3', '#b5a9a0'] },
  { name: 'Tide', colors: ['#5fa8a1', '#c4e0db', '#edbb84', '#d08f83', '#a7bfae'] },
] as const;

/** FNV-1a over the text's 16-bit units. */
export function hashText(text: string): number {
  let hash = 2166136261;
  for (let at = 0; at < text.length; at++) {
    hash = Math.imul(hash ^ text.charCodeAt(at), 16777619);
  }
  return hash >>> 0;
}

export type ParsedAvatar =
  | { type: 'generated'; style: AvatarStyle; colors: string[] }
  | { type: 'emoji'; emoji: string };

export const serializeAvatar = (style: AvatarStyle, colors: readonly string[]): string =>
  `avatar:${style}:${colors.map((color) => color.replace('#', '')).join()}`;

/** The face that always belongs to a text, such as an agent's name. */
export function avatarFromSeed(seed: string): string {
  const hash = hashText(seed);
  const style = AVATAR_STYLES[hash % AVATAR_STYLES.length] ?? 'beam';
  const palette = AVATAR_PALETTES[Math.floor(hash / AVATAR_STYLES.length) % AVATAR_PALETTES.length];
  return serializeAvatar(style, palette?.colors ?? AVATAR_PALETTES[0].colors);
}

export function parseAvatar(text: string): ParsedAvatar {
  const [kind, name, digits] = text.split(':');
  const style = AVATAR_STYLES.find((known) => known === name);
  const colors = digits?.split(',').map((color) => `#${color}`) ?? [];
  return kind === 'avatar' && style && colors.length === 5
    ? { type: 'generated', style, colors }
    : { type: 'emoji', emoji: text };
}
