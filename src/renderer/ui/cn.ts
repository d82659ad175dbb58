import { clsx, type ClassValue } from 'clsx';
import { extendTailwindMerge } from 'tailwind-merge';

// The tokens' own names have to be known, or `text-ui` (a size) would replace `text-ink` (a colour).
const merge = extendTailwindMerge({
  extend: {
    theme: {
      text: ['micro', 'small', 'ui', 'body', 'title', 'head', 'page', 'letter'],
      radius: ['1', '2', '3'],
      shadow: ['1', '2', '3'],
      breakpoint: ['wide'],
    },
  },
});

/** Joins class names; of two that set the same property the later one stays. */
export const cn = (...classes: ClassValue[]) => merge(clsx(classes));
