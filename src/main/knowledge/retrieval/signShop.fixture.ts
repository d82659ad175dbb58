/*
 * Fills the workspace "w" with a small, fixed stock of knowledge to search in: documents,
 * memories, a skill, an artifact, workflow entries and a graph of claims. Documents, topic entries
 * and the graph go through their own stores, the rest is inserted straight into the tables. Apart
 * from the graph's entities and claims and the topic entries, the items have fixed ids, so results
 * can be compared by them. The words of the texts decide what a query finds, so a changed sentence
 * can change results elsewhere.
 */
import { artifacts, getDb, memoryItems, skills, timestamp } from '#main/db/index.ts';
import { addKnowledgeDoc } from '../docs/docStore.ts';
import { knowledgeCore } from '../graph/knowledgeCore.ts';
import { appendEntries } from '../memory/topicDocuments.ts';

/**
 * 60 paragraphs of 86 characters, 5160 in all. The handbook has them before and after its one
 * sentence on vacation, so a passage of 2000 characters taken from the start would miss it.
 */
const ROUTINE =
  'Sweep the floor of the workshop and empty the bins before the last person goes home.\n\n'.repeat(60);

/**
 * Each key becomes the document's id, each pair its title and content. Some words stand in several
 * papers, such as "reminder" in `terms` and `voice`, so these compete for the same query.
 */
const DOCS = {
  prices: [
    'Price list 2026',
    'Vinyl banner: $8 per square foot. Acrylic letters, 5 mm: $22 each. Rush orders carry a 25% surcharge.',
  ],
  terms: [
    'Payment terms',
    'Invoices are due in 30 days. New clients pay a 50% deposit. Overdue invoices get a reminder after a week.',
  ],
  warranty: ['Warranty', 'Illuminated signs are covered for 3 years. Storm damage is not covered.'],
  dental: [
    'Brackenmoor Dental',
    'Office manager Priya Raman prefers a call to an email. Two clinics, both with lit fascia signs.',
  ],
  cafe: ['Café Zoë', 'Wants the chalkboard menus repainted each season. Invoice 1047 came to $4,860.00.'],
  van: ['Van', 'The Transit is insured with Northgate Mutual, policy NM-88213. It renews on 1 March.'],
  handbook: ['Staff handbook', `${ROUTINE}Employees get 20 days of vacation a year.\n\n${ROUTINE}`],
  install: [
    'Installation checklist',
    'Check the city permit. Two people for any ladder work. Photograph the finished sign.',
  ],
  finance: ['Bank', 'We hold working capital for two months at Harbor Credit Union.'],
  shipping: ['Deliveries', 'We deliver free of charge within 15 miles. Boxes go out on Fridays.'],
  voice: [
    'How we write to customers',
    'Friendly and short. First names. Never threaten, even in a reminder.',
  ],
};

/**
 * The given fields are spread last and so replace any of the values set here, the workspace
 * included.
 */
export const addMemory = (
  id: string,
  content: string,
  fields: Partial<typeof memoryItems.$inferInsert> = {},
) =>
  getDb()
    .insert(memoryItems)
    .values({
      id,
      workspaceId: 'w',
      type: 'episodic',
      source: 'manual',
      content,
      createdAt: timestamp(),
      ...fields,
    })
    .run();

/** The papers, memories and graph of a small sign shop, in the workspace "w". */
export function addSignShop(): { norvik: string } {
  const workspaceId = 'w';
  for (const [id, [title = '', content]] of Object.entries(DOCS)) {
    // Only `voice` goes into the guidelines folder, so the other documents are there to be found
    // as ordinary ones.
    addKnowledgeDoc({ id, workspaceId, title, content, folder: id === 'voice' ? 'Guidelines' : 'General' });
  }
  addMemory('plotter', 'The plotter jams when the room is colder than 15 degrees.');
  addMemory('bakery', 'Tallowgate Bakery paid in cash and complained about a crooked awning.');
  addMemory('laminator', 'We bought the laminator from Oduya Machines.');
  // Shared by the skill and the artifact, and brings the workspace along with the two times.
  const times = { workspaceId, createdAt: timestamp(), lastModified: timestamp() };
  getDb()
    .insert(skills)
    .values({ ...times, id: 'quoting', name: 'write-quote', description: 'Turns measurements into a quote.' })
    .run();
  getDb()
    .insert(artifacts)
    .values({
      ...times,
      id: 'bid',
      type: 'document',
      name: 'Riverton library proposal',
      content: 'Wayfinding for three floors.',
    })
    .run();
  appendEntries(workspaceId, 'workflows', [
    { title: 'Proofs', description: 'No job is printed before the artwork is signed off.', tags: [] },
    { title: 'Scrap', description: 'Aluminium offcuts are recycled monthly.', tags: [] },
  ]);

  // Returns the entity's id, which the claims need as their subject, so entities have to be made
  // first.
  const entity = (canonicalName: string, aliases: string[], summary?: string) =>
    knowledgeCore.upsertEntity({ workspaceId, type: 'organization', canonicalName, aliases, summary });
  const norvik = entity('Norvik Plastics', ['NVP'], 'A family firm in Tacoma.');
  const books = entity('Quillfeather Books', []);
  // The second claim says "Their" and names nobody: only its subject ties it to the supplier. Two
  // subjects have a `phone` claim, so the predicate alone does not tell which number is meant.
  const claims = [
    [norvik, 'supplies', 'Norvik Plastics is our supplier of acrylic.'],
    [norvik, 'phone', 'Their phone number is 555-0142.'],
    [norvik, 'minimum', 'Norvik Plastics has a minimum order of 10 sheets.'],
    [books, 'phone', 'Quillfeather Books can be phoned on 555-0199.'],
    [books, 'discount', 'Quillfeather Books gets a 10% discount.'],
    [entity('Marta Okafor', []), 'role', 'Marta Okafor is our bookkeeper.'],
  ] as const;
  for (const [subjectEntityId, predicate, statement] of claims) {
    knowledgeCore.writeClaim({ workspaceId, subjectEntityId, predicate, statement });
  }
  return { norvik };
}
