/** Markup whose inserted texts are already escaped. */
export interface Html {
  markup: string;
}

const entities: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

/** Markup from a template: texts are escaped, other markup and lists of it are taken as they are. */
export function html(strings: TemplateStringsArray, ...values: (string | Html | Html[])[]): Html {
  const inserted = values.map((value) => {
    if (typeof value === 'string') return value.replaceAll(/[&<>"']/g, (sign) => entities[sign] ?? sign);
    return Array.isArray(value) ? value.map((part) => part.markup).join('') : value.markup;
  });
  return { markup: String.raw({ raw: strings }, ...inserted) };
}

export const nothing: Html = { markup: '' };
