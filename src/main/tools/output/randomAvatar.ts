const PALETTES = [
  '0a6e5c,f2c14e,f78154,4d9078,5b1865',
  '264653,2a9d8f,e9c46a,f4a261,e76f51',
  '3d405b,81b29a,f2cc8f,e07a5f,f4f1de',
  '5f0f40,9a031e,fb8b24,e36414,0f4c5c',
  '355070,6d597a,b56576,e56b6f,eaac8b',
  '006d77,83c5be,edf6f9,ffddd2,e29578',
];

/** A drawn face in one of a few sets of colours, for an agent that was given none. */
export const randomAvatar = (): string =>
  `avatar:beam:${PALETTES[Math.floor(Math.random() * PALETTES.length)] ?? ''}`;
