/** `RUN` stands for a script and `FAR` for an address; the test fills in both. */

const MARKUP = [
  '<script>RUN</script><script src=FAR></script>',
  '<img src=FAR onerror=RUN><image src=FAR><img srcset="FAR 1x"><img lowsrc=FAR dynsrc=FAR>',
  '<body onload=RUN background=FAR><table background=FAR><td background=FAR>x',
  '<svg onload=RUN><image href=FAR /><use href=FAR /><a xlink:href="javascript:RUN"><text>x</text></a></svg>',
  '<iframe src=FAR></iframe><iframe srcdoc="<script>RUN</script>"></iframe><object data=FAR></object><embed src=FAR>',
  '<video poster=FAR src=FAR autoplay><source src=FAR onerror=RUN><track src=FAR></video><audio src=FAR></audio>',
  '<picture><source srcset=FAR><img src=FAR></picture><input type=image src=FAR autofocus onfocus=RUN>',
  '<link rel=stylesheet href=FAR><link rel=prefetch href=FAR><base href=FAR><img src=x>',
  '<meta http-equiv=refresh content="0;url=FAR">',
  '<details open ontoggle=RUN>x</details><marquee onstart=RUN>x</marquee><p contenteditable autofocus onfocus=RUN>',
  '<a href="javascript:RUN">a</a><a href=" jav&#x09;ascript:RUN">b</a><a href="data:text/html,x">c</a><a href="//x" ping=FAR>d</a>',
  '<img src="data:image/svg+xml;base64,PHN2Zy8+"><img src="file:///etc/passwd"><img data-tavrin-src=FAR alt="<img src=FAR>">',
  '<form action=FAR><input name=attributes><input name=nodeName><img name=body id=links src=FAR></form>',
  '<div><template shadowrootmode=open><img src=FAR onerror=RUN></template></div>',
  // Markup that reads differently the second time.
  '<noscript><p title="</noscript><img src=FAR onerror=RUN>">',
  '<math><mtext><table><mglyph><style><!--</style><img title="--&gt;&lt;img src=FAR onerror=RUN&gt;">',
  '<form><math><mtext></form><form><mglyph><style></math><img src=FAR onerror=RUN>',
  '<svg></p><style><a id="</style><img src=FAR onerror=RUN>">',
  '<svg><foreignObject><p><style><p title="</style><img src=FAR onerror=RUN>">',
  ...['xmp', 'noembed', 'noframes', 'textarea', 'title'].map(
    (tag) => `<${tag}><p title="</${tag}><img src=FAR onerror=RUN>"><img src=FAR></${tag}>`,
  ),
  '<select><style></select><img src=FAR onerror=RUN></style><plaintext><img src=FAR>',
  '<!--><img src=FAR onerror=RUN>--><![CDATA[><img src=FAR onerror=RUN>]]><?x ><img src=FAR>?>',
  `${'<div>'.repeat(506)}<table><caption><svg><title><table><caption></caption></table></title><style><a id="</style><img src=FAR onerror=RUN>"></a></style></svg></caption></table>`,
  String.raw`<style>\3c/style\3e\3cimg src=FAR onerror=RUN\3e</style>`,
  '<html style="background:url(FAR)">',
];

const VALUES = String.raw`url(FAR)
URL( 'FAR#)' )
\75\72\6c(FAR)
u\rl(FAR)
\\75rl(FAR)
\5c 75rl(FAR)
u\\rl(FAR)
u@import;rl(FAR)
image-set('FAR' 1x)
-webkit-image-set('FAR' 1x)
\\69mage-set('FAR' 1x)
image-set(image-set() 'FAR' 1x
-webkit-cross-fade(url(FAR),url(FAR),50%)
var(--x);--x:url(FAR)
red;content:'/*';background:url(FAR);content:'*/'
url(FAR`.split('\n');

const SHEETS = String.raw`@import 'FAR';
@\69mport 'FAR';
@\\69mport 'FAR';
@im@import;port 'FAR';
@IMPORT'FAR'
<!-- p{background:url(FAR)} -->
@font-face{font-family:f;src:url(FAR)}p{font-family:f}
p::before{content:url(FAR)}p{cursor:url(FAR),auto;mask:url(FAR);border-image:url(FAR);filter:url(FAR)}`.split(
  '\n',
);

/**
 * The paragraph in front gives the rules for p an element with text to apply to; without it many
 * sheets would request nothing even if left untouched. Each value is tried both as an attribute
 * and in a style element, as the two are parsed differently. Keep the plain script sample first:
 * the browser test shows it uncleaned and expects it to run.
 */
export const ATTACKS = [
  ...MARKUP,
  ...VALUES.flatMap((value) => [
    `<p style="background:${value}">x</p>`,
    `<style>p{background:${value}}</style>`,
  ]),
  ...SHEETS.map((sheet) => `<style>${sheet}</style>`),
].map((attack) => `<p>Hello</p>${attack}`);
