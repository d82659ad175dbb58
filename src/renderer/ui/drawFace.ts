import { hashText } from '#shared/avatars.ts';

interface Face {
  ground: string;
  skin: string;
  hair: string;
  /** The head: moved and turned on a field of 36 by 36. */
  head: { x: number; y: number; turn: number; round: boolean };
  /** The features follow the head half the way. */
  features: { x: number; y: number; turn: number; eyes: number; mouth: number; laughing: boolean };
}

/** The face that a name always has in these colours. */
export function drawFace(name: string, colors: readonly string[]): Face {
  const seed = hashText(name);
  // The low bits have chosen the colours, so the rest is drawn from a stirred copy.
  let state = Math.imul(seed ^ (seed >>> 15), 0x2c1b3c6d) >>> 0;
  const below = (count: number) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * count);
  };
  const ground = below(colors.length);
  const skin = (ground + 1 + below(colors.length - 1)) % colors.length;
  // Far enough that some of the ground always shows.
  const x = (below(2) ? 1 : -1) * (5 + below(4));
  const y = (below(2) ? 1 : -1) * (3 + below(5));
  return {
    ground: colors[ground] ?? '#c4e0db',
    skin: colors[skin] ?? '#d08f83',
    hair: colors[colors.findIndex((_, at) => at !== ground && at !== skin)] ?? '#a7bfae',
    head: { x, y, turn: below(360), round: below(2) === 1 },
    features: {
      x: x / 2,
      y: y / 2,
      turn: below(19) - 9,
      eyes: below(4),
      mouth: below(3),
      laughing: below(2) === 1,
    },
  };
}
