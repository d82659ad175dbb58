/** Small pages built as real ones are: what a reader must find in each, and what is only the site around it. */
interface RealPage {
  /**
   * A phrase for what the page shows, such as "a bus timetable". No two entries share one, so a
   * failure that quotes it points to a single page.
   */
  is: string;
  /**
   * Only the inside of a page, without head or title, so nothing but the visible text and its
   * elements can tell a reader what the page is about. Names and prices are put into the templates
   * as they are, without escaping, so a new one must not hold `<` or `&` unless it is meant as
   * markup.
   */
  html: string;
  /**
   * Literal pieces of the text that a reader makes, not of the HTML. Some also fix the layout: `|
   * Matt | $24 | $61` wants the cells in one Markdown table row, and `Oak shelf\n$120\nSold out`
   * wants each box on a line of its own, in order and with no blank line between. The table rows
   * stop before their last bar, so what follows the last cell is left open.
   */
  keeps: string[];
  /**
   * Texts of the site around the page that must not come through. Each has to be absent from what
   * the page itself says, or no reader could satisfy both lists. It may be left out by type,
   * though every entry so far gives it.
   */
  drops?: string[];
}

/**
 * The header that stands in front of most pages; the supplier and the permit office bring menus of
 * their own. Each name becomes an item, so 'Blog' gives `<li><a href="/Blog">Blog</a></li>`. SITE
 * looks for "Careers" and "Press room" from this list. Renaming one of them here and not there
 * would leave its check with nothing to find, and it would pass whatever the reader does. The
 * other four names are not looked for, so words like "Shop" and "Contact" stay free for the text
 * of a page.
 */
const MENU = `<header><a href="/">Home</a><nav><ul>${[
  'Shop',
  'About us',
  'Blog',
  'Contact',
  'Careers',
  'Press room',
]
  .map((name) => `<li><a href="/${name}">${name}</a></li>`)
  .join('')}</ul></nav></header>`;
/**
 * A consent banner that holds a number and a date, much as the notices worth keeping do, so
 * neither is enough to tell the two apart. SITE looks for "Accept all" and "partners" from it. It
 * stands before the menu on the pages of the baker, the council and the product; on the others
 * those two checks have nothing to catch.
 */
const CONSENT = `<div id="onetrust-banner" role="dialog" aria-label="Privacy"><p>We and our 812 partners value your privacy. You can change your mind until 31 December.</p><button>Accept all</button><button>Reject all</button></div>`;
/**
 * A footer of nothing but legal links and a call to follow. None of its words stands in SITE or in
 * another list of drops, so these pages do not settle whether a reader keeps it. The baker's page
 * has a footer of its own instead, with the opening hours in it, and those must be kept: being a
 * footer is no reason by itself to leave a text out.
 */
const FOOT = `<footer><ul><li><a href="/privacy">Privacy policy</a></li><li><a href="/terms">Terms</a></li></ul><p>Follow us</p></footer>`;
/**
 * Two texts from MENU, then two from CONSENT. A page that takes this list must not use any of them
 * in its own text, and "partners" is a word that slips in easily. The supplier's page cannot take
 * it whole, since it has neither of the two shared pieces, and names just its own "Press room".
 */
const SITE = ['Careers', 'Press room', 'Accept all', 'partners'];

/**
 * Many of these pages put the text that matters where the site's own trimmings usually stand:
 * hours in a footer, a closure in an aside or an alert, departures in a box classed as a popup,
 * prices in a hidden tab panel, a minimum order in the header above the menu. Others do the
 * reverse, such as a long menu that is a bare list without `nav`. The newsletters show both at
 * once: `newsletter-archive` must stay and `newsletter-signup` must go, so neither the element nor
 * a word in its class can decide alone.
 */
export const REAL_PAGES: RealPage[] = [
  {
    is: "a baker's hours, in the footer of a page about bread",
    html: `${CONSENT}${MENU}<div class="hero"><h1>Corner Bakery</h1><p>Sourdough since 1987, baked on the premises every morning.</p></div>
      <footer class="site-footer"><div class="widget"><h4>Opening hours</h4><table><tr><td>Mon–Fri</td><td>7am – 3pm</td></tr><tr><td>Sat</td><td>8am – 1pm</td></tr><tr><td>Sun</td><td>Closed</td></tr></table></div></footer>`,
    keeps: ['Sourdough', '7am – 3pm', 'Sun', 'Closed'],
    drops: SITE,
  },
  {
    is: 'a holiday notice beside the text',
    html: `${MENU}<main><h1>Holt Frames</h1><p>We frame pictures, posters and mirrors while you wait, in oak, ash and aluminium.</p></main>
      <aside class="notice"><strong>We are closed from December 24 to January 3.</strong></aside>${FOOT}`,
    keeps: ['in oak, ash', 'closed from December 24 to January 3'],
    drops: SITE,
  },
  {
    is: "a council's tender",
    html: `${CONSENT}${MENU}<ol class="breadcrumb"><li>Home</li><li>Business</li><li>Tenders</li></ol><div class="container"><div class="row"><div class="col-8"><h1>Wayfinding signs, phase 2</h1><p>Supply and installation of 64 finger posts along the river path.</p><h2>How to apply</h2><p>Send your offer through the portal. Paper offers are not opened.</p></div>
      <div class="col-4 sidebar"><dl><dt>Status</dt><dd>Open</dd><dt>Reference</dt><dd>RC-2027-014</dd><dt>Closing date</dt><dd>Thursday 11 February 2027, 2pm</dd><dt>Value</dt><dd>£48,000 to £60,000</dd></dl></div></div></div>${FOOT}`,
    keeps: ['64 finger posts', 'Open', 'RC-2027-014', '11 February 2027, 2pm', '£48,000 to £60,000'],
    drops: SITE,
  },
  {
    is: 'a list of tenders with their states',
    html: `${MENU}<h1>Current opportunities</h1><ul class="listing">${[
      ['Park benches', 'Open', '4 May 2027'],
      ['School roof', 'Closed', '2 March 2027'],
      ['Street lights', 'Open', '9 June 2027'],
      ['Bus shelters', 'Awarded', '1 February 2027'],
    ]
      .map(
        ([name, state, day]) =>
          `<li><a href="/t/${name}"><h3>${name}</h3></a><span class="badge">${state}</span><time>${day}</time></li>`,
      )
      .join('')}</ul>${FOOT}`,
    keeps: ['Park benches', 'Closed', 'Awarded', '9 June 2027', '1 February 2027'],
    drops: SITE,
  },
  {
    is: 'a bus timetable',
    html: `${MENU}<main><h1>Line 12: Harbor – Hospital</h1><table><caption>Monday to Friday</caption><thead><tr><th>Stop</th><th colspan="3">Departures</th></tr></thead><tbody><tr><th>Harbor</th><td>6.05</td><td>6.35</td><td>7.05</td></tr><tr><th>Market</th><td>6.14</td><td>–</td><td>7.14</td></tr></tbody></table><p>– does not stop here</p></main>`,
    keeps: [
      'Monday to Friday',
      '| Harbor | 6.05 | 6.35 | 7.05',
      '| Market | 6.14 | – | 7.14',
      'does not stop here',
    ],
    drops: SITE,
  },
  {
    is: 'ferries with a cancelled one',
    html: `${MENU}<div class="popup-timetable"><div class="departure"><span>08:15</span> <span>Arran</span> <span class="status">On time</span></div><div class="departure"><span>11:05</span> <span>Arran</span> <span class="status">Cancelled</span></div></div><p>Check in closes 20 minutes before departure.</p>`,
    keeps: ['08:15', 'On time', '11:05', 'Cancelled', '20 minutes'],
    drops: SITE,
  },
  {
    is: "a printer's price list in tabs",
    html: `${MENU}<div role="tablist"><button role="tab">Cards</button><button role="tab">Posters</button></div>
      <div role="tabpanel"><table><tr><th>Cards</th><th>100</th><th>500</th></tr><tr><td>Matt</td><td>$24</td><td>$61</td></tr></table></div>
      <div role="tabpanel" hidden style="display:none"><table><tr><th>Posters</th><th>A2</th><th>A1</th></tr><tr><td>Matt</td><td>$9</td><td>$14</td></tr></table></div>${FOOT}`,
    keeps: ['| Matt | $24 | $61', '| Matt | $9 | $14'],
    drops: SITE,
  },
  {
    is: 'a product with a lowered price and sizes that cost more',
    html: `${CONSENT}${MENU}<div class="product"><h1>House number, brass</h1><p class="price"><del>$49.00</del> <ins>$39.00</ins></p><form class="cart"><select name="size"><option>10 cm</option><option>15 cm (+$12.00)</option></select><button>Add to cart</button></form><p class="stock">Only 2 left in stock</p></div>
      <div class="social-share"><a href="#">Tweet</a></div>`,
    keeps: ['$49.00', '$39.00', '15 cm (+$12.00)', 'Only 2 left'],
    drops: [...SITE, 'Tweet'],
  },
  {
    is: 'a shop where half is sold out',
    html: `${MENU}<div class="products">${[
      ['Oak shelf', '$120', 'Sold out'],
      ['Ash shelf', '$110', 'In stock'],
      ['Pine shelf', '$60', 'Sold out'],
    ]
      .map((texts) => `<div class="card">${texts.map((text) => `<div>${text}</div>`).join('')}</div>`)
      .join('')}</div>${FOOT}`,
    keeps: ['Oak shelf\n$120\nSold out', 'Ash shelf\n$110\nIn stock', 'Pine shelf\n$60\nSold out'],
    drops: SITE,
  },
  {
    is: "a restaurant's menu, with prices that name no currency",
    html: `${MENU}<div id="menu"><h2>Mains</h2><div class="menu-item"><h3>Trout</h3><p>Almonds, new potatoes</p><span>24</span></div><div class="menu-item"><h3>Risotto</h3><p>Peas, mint</p><span>19.5</span></div></div>${FOOT}`,
    keeps: ['Trout', '24', 'Risotto', 'Peas, mint', '19.5'],
    drops: SITE,
  },
  {
    is: 'delivery costs that are folded away',
    html: `${MENU}<main><h1>Delivery</h1><details><summary>How much is it?</summary><p>Free above $80, otherwise $6.95.</p></details><details><summary>How long does it take?</summary><p>Two working days.</p></details></main>`,
    keeps: ['How much is it?', 'Free above $80, otherwise $6.95.', 'Two working days.'],
    drops: SITE,
  },
  {
    is: 'an Austrian shop',
    html: `${MENU}<div class="content"><h1>Schilder Huber</h1><p>Gravur ab 12,50 €, Lieferzeit 3 Tage. Messingschild derzeit ausverkauft.</p></div><div class="footer-widgets"><p>Mo–Fr 8–12 Uhr und 13–17 Uhr</p></div>`,
    keeps: ['12,50 €', 'ausverkauft', 'Mo–Fr 8–12 Uhr'],
    drops: SITE,
  },
  {
    is: 'classified ads',
    html: `${MENU}<section class="ads"><article><h2>Van, 2019</h2><p>One owner, 61,000 miles</p><b>$14,500</b></article><article><h2>Ladder</h2><p>Aluminium, 4 m</p><b>Free</b></article></section>`,
    keeps: ['Van, 2019', '61,000 miles', '$14,500', 'Ladder', 'Free'],
    drops: SITE,
  },
  {
    is: 'a road closure',
    html: `${MENU}<div role="alert" class="alert-banner">Mill Street is closed until further notice.</div><main><h1>Roads</h1><p>Works on the bridge continue. Use the detour through Station Road.</p></main>${FOOT}`,
    keeps: ['Mill Street is closed until further notice', 'Station Road'],
    drops: SITE,
  },
  {
    is: "a market's dates",
    html: `${MENU}<main><h1>Makers' market</h1><ul><li><time datetime="2027-04-03">Sat 3 April</time> Town hall</li><li><time datetime="2027-05-01">Sat 1 May</time> <s>Quay</s> moved to the church</li></ul><p>A pitch is $35, tables included.</p></main>${FOOT}`,
    keeps: ['Sat 3 April', 'Town hall', 'Sat 1 May', 'moved to the church', '$35'],
    drops: SITE,
  },
  {
    is: 'a pool whose hours stand in a grid of boxes',
    html: `${MENU}<div class="grid"><div>Day</div><div>Lanes</div><div>Family</div><div>Mon</div><div>6:30–9:00</div><div>15:00–18:00</div><div>Tue</div><div>closed</div><div>closed</div></div>${FOOT}`,
    keeps: ['Mon\n6:30–9:00\n15:00–18:00', 'Tue\nclosed\nclosed'],
    drops: SITE,
  },
  {
    is: 'newsletters of a trade association',
    html: `${MENU}<div class="newsletter-archive"><h1>Members' letters</h1><p><a href="/l/7">No. 7: New rules for illuminated signs from July 1</a></p><p><a href="/l/6">No. 6: Insurance</a></p></div><div class="newsletter-signup"><p>Never miss a letter</p><input><button>Subscribe</button></div>`,
    keeps: ['from July 1', 'No. 6: Insurance'],
    drops: [...SITE, 'Never miss'],
  },
  {
    is: 'a supplier whose opening message stands above the menu',
    html: `<header role="banner"><div class="topbar">Minimum order now $150. Orders by 2 pm leave the same day.</div><nav><a href="/a">Acrylic sheets</a><a href="/b">Press room</a></nav></header><main><h1>Aluminium panels</h1><p>3 mm, cut to size. Ask for samples of the brushed finish.</p></main>`,
    keeps: ['Minimum order now $150', 'same day', 'cut to size'],
    drops: ['Press room'],
  },
  {
    is: 'rooms to let',
    html: `${MENU}<table class="listing"><tr><th>Unit</th><th>Size</th><th>Rent</th><th>State</th></tr><tr><td>4A</td><td>60 m²</td><td>$1,450 a month</td><td>Let agreed</td></tr><tr><td>4B</td><td>75 m²</td><td>on request</td><td>Available</td></tr></table>${FOOT}`,
    keeps: ['| 4A | 60 m² | $1,450 a month | Let agreed', '| 4B | 75 m² | on request | Available'],
    drops: SITE,
  },
  {
    is: 'permit fees under a long menu that is only a list',
    html: `<ul class="main-menu">${Array.from({ length: 60 }, (_, at) => `<li><a href="/d${at}">Department ${at}</a></li>`).join('')}</ul><div id="content"><h1>Sign permits</h1><table><tr><td>Up to 20 sq ft</td><td>$75</td></tr><tr><td>Larger</td><td>$140</td></tr></table><p>Decisions take ten working days.</p></div>`,
    keeps: ['Up to 20 sq ft | $75', 'Larger | $140', 'ten working days'],
    drops: ['Department 7'],
  },
];
