import { bill, letter, papers } from './accountants.ts';
import { allergy, baking, closingTime } from './bakery.ts';
import { invoice, jobs } from './plumber.ts';
import { newsletters, proof, quote } from './signShop.ts';
import { album } from './studio.ts';

/** In the order of their days, as one Tavrin lives through them. */
export const wishes = [
  invoice,
  allergy,
  bill,
  letter,
  proof,
  quote,
  newsletters,
  jobs,
  papers,
  baking,
  closingTime,
  album,
];
