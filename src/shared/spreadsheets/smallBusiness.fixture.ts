/** A bakery's books as they would stand in a workbook, the header in row 1, and what its owner asks of them. */
import type { PlainCell } from './index.ts';

/**
 * Columns A to E of the Sales sheet, in workbook rows 2 to 6. The uneven entries are there for the
 * formulas to meet: "harbor hotel" and "Harbor Hotel" differ only in case, as do RYE-1 and rye-1,
 * the deli's name has spaces to trim, and its status in E5 is null, not a text. GONE-9 stands in
 * no price list and its quantity is 0, so row 6 gives both a failed lookup and a zero to divide
 * by. Correct none of these, or the questions about them lose their point.
 */
const SALES: PlainCell[][] = [
  ['2024-01-31T00:00:00.000Z', 'Café Noir', 'RYE-1', 12, 'paid'],
  ['2024-02-29T00:00:00.000Z', 'harbor hotel', 'BUN-2', 250, 'open'],
  ['2024-03-09T00:00:00.000Z', 'Harbor Hotel', 'rye-1', 40, 'Paid'],
  ['2024-03-11T00:00:00.000Z', "  O'Neil  Deli ", 'TART-3', 7, null],
  ['2024-11-04T00:00:00.000Z', 'Café Noir', 'GONE-9', 0, 'open'],
];

/**
 * A sale's index plus 2 is its row, since the header takes row 1: the third sale, at 2, looks up
 * C4, finds 4.35 for rye-1 whatever the case, and makes 40*4.35 = 174 in G4 and 52.2+212.5+174 =
 * 438.7 in H4. ISNA turns the missing price in F6 into an amount of 0, without which the error
 * would spread through every sum over column G. In the price list '00123' and '77' are texts
 * beside the number 77. The steps 0, 100, 200 of the last sheet must ascend for approximate
 * lookups.
 */
export const BOOKS: Record<string, PlainCell[][]> = {
  Sales: [
    ['Date', 'Customer', 'Item', 'Quantity', 'Status', 'Price', 'Amount', 'Running'],
    ...SALES.map((sale, at) => [
      ...sale,
      `=VLOOKUP(C${at + 2},'Price List'!$A:$C,3,FALSE)`,
      `=IF(ISNA(F${at + 2}),0,D${at + 2}*F${at + 2})`,
      `=SUM($G$2:G${at + 2})`,
    ]),
  ],
  'Price List': [
    ['Item', 'Name', 'Price', 'Code'],
    ['BUN-2', 'Bun', 0.85, '00123'],
    ['RYE-1', 'Rye loaf', 4.35, '77'],
    ['TART-3', 'Plum tart', 18.9, 77],
  ],
  "Owner's": [
    ['Tax', 0.0825, null, 2024],
    [0, 0, '=SUBTOTAL(9,A2:A3)', 10],
    [100, 0.05, 5, 20],
    [200, 0.1, '=SUBTOTAL(9,C2:C3)', 30],
  ],
};

/**
 * The sheet's name holds an apostrophe, so a reference puts it in quotes and doubles the
 * apostrophe. The dollar signs keep both names on the same cells wherever a formula uses them.
 * Amounts ends at row 6, the last sale: another sale needs a longer range here and in the
 * questions that stop at row 6.
 */
export const DEFINED_NAMES = { TaxRate: "'Owner''s'!$B$1", Amounts: 'Sales!$G$2:$G$6' };

/**
 * One formula a line: trim drops the line breaks at both ends, which would otherwise become empty
 * questions, and split makes the list. Some are meant to end in an error, such as FIND for an "x"
 * that the name lacks. Others turn on a fine point: 1/COUNTIF over the customers adds 0.5 four
 * times and 1 once, so it counts 3 different ones, and SUBTOTAL over C2:C4 skips the subtotals
 * among its cells and gives 5. The prefix _xlfn. is how Excel's files spell newer functions. A
 * dollar sign directly before an opening brace would start a substitution in this template.
 */
export const QUESTIONS = `
=SUM(Sales!G:G)
=Sales!H6
=ROUND(SUM(Amounts)*(1+TaxRate),2)
=AVERAGE(Sales!D2:D100)
=MAX(Sales!G2:G6)-MIN(Sales!D2:D5)
=COUNTA(Sales!A:A)-1
=COUNT('Price List'!C1:D4)&"/"&SUM('Price List'!D:D)
=COUNTA('Owner''s'!1:1)&"/"&SUM('Owner''s'!2:3)
=COUNTBLANK(Sales!E2:E10)
=SUBTOTAL(9,'Owner''s'!C2:C4)
=SUMPRODUCT(Sales!D2:D5,Sales!F2:F5)
=SUMPRODUCT((MONTH(Sales!A2:A6)=3)*(Sales!E2:E6="paid")*Sales!G2:G6)
=SUMPRODUCT(--ISNUMBER(SEARCH("hotel",Sales!B2:B6)))
=SUMPRODUCT(1/COUNTIF(Sales!B2:B6,Sales!B2:B6))
=SUMIF(Sales!B:B,"HARBOR HOTEL",Sales!G:G)
=SUMIF(Sales!D2:D6,">=40")
=SUMIF(Sales!C2:C6,"???-1",Sales!D2:D6)
=SUMIFS(Sales!G:G,Sales!A:A,">="&DATE(2024,3,1),Sales!A:A,"<="&EOMONTH(DATE(2024,3,1),0))
=SUM(SUMIFS(Sales!D2:D6,Sales!C2:C6,{"BUN-2","TART-3"}))
=COUNTIF(Sales!E2:E6,"<>paid")&COUNTIF(Sales!E2:E6,"<>")&COUNTIF(Sales!E2:E6,"")&COUNTIF(Sales!D2:D6,0)
=COUNTIF(Sales!A2:A6,">2024-03-01")
=COUNTIFS(Sales!B2:B6,"caf*",Sales!E2:E6,"open")
=AVERAGEIF(Sales!E2:E6,"paid",Sales!G2:G6)
=AVERAGEIFS(Sales!G2:G6,Sales!E2:E6,"lost")
=_xlfn.MAXIFS(Sales!A2:A6,Sales!E2:E6,"paid")
=VLOOKUP(150,'Owner''s'!A2:B4,2)
=VLOOKUP("tart*",'Price List'!A2:C4,2,0)
=VLOOKUP("none",'Price List'!A2:C4,2,FALSE)
=HLOOKUP("price",'Price List'!A1:C4,3,FALSE)
=HLOOKUP(2024,'Owner''s'!A1:D4,4,FALSE)
=INDEX('Price List'!A1:C4,MATCH("RYE-1",'Price List'!A:A,0),MATCH("Name",'Price List'!A1:C1,0))
=MATCH(250,Sales!D:D,0)
=SUM(INDEX(Sales!A2:H6,0,4))
=INDEX(Sales!A1:H1,4)
=LOOKUP(250,'Owner''s'!A2:A4,'Owner''s'!B2:B4)
=IFERROR(Sales!F6,"no price")&_xlfn.IFNA(MATCH(1,Sales!D:D,0),"!")
=IF(AND(Sales!D3>100,OR(Sales!E3="OPEN",FALSE)),"chase","wait")
=IF(Sales!E5="","empty","set")&IF(Sales!D6="","empty","set")&IF(Sales!E5=0,"zero","not")
=_xlfn.IFS(Sales!D2>100,"large",Sales!D2>10,"medium",TRUE,"small")
=_xlfn.SWITCH(Sales!E3,"paid",1,"open",2,3)+CHOOSE(2,1/0,10)
=IF(0.1+0.2=0.3,"same","differs")&ROUNDUP(0.1+0.2,1)&INT(4.35*100)
=ROUND(2.675,2)+ROUND(-1234.5,-2)+ROUNDDOWN(7.99,0)+TRUNC(-2.78,1)
=CEILING(7.1,0.25)+FLOOR(7.9,0.5)+MROUND(13,5)+MOD(-7,3)
=-2^2+10%
=Sales!D2/Sales!D6
=Sales!B2+1
=ROW()&"/"&ROW(Sales!B4)&"/"&COLUMN(Sales!C1)&"/"&ROWS(Sales!A1:A20)
=Sales!A2+30
=Sales!A6-Sales!A2
=EDATE(Sales!A2,1)
=EOMONTH(Sales!A3,-1)
=DATE(2024,14,0)
=YEAR(Sales!A4)&"-"&MONTH(Sales!A4)&"-"&DAY(Sales!A4)
=WEEKDAY(Sales!A4)&WEEKDAY(Sales!A4,2)&"/"&WEEKNUM(Sales!A5)&"/"&_xlfn.ISOWEEKNUM(Sales!A6)
=NETWORKDAYS(Sales!A2,Sales!A6)
=NETWORKDAYS(Sales!A2,Sales!A6,Sales!A3:A5)
=WORKDAY(Sales!A3,10)
=WORKDAY(Sales!A3,10,Sales!A4:A5)
=WORKDAY(Sales!A6,-30)
=DATEDIF(Sales!A2,Sales!A6,"m")&"/"&DATEDIF(Sales!A4,Sales!A5,"d")&"/"&DATEDIF(Sales!A2,DATE(2031,1,30),"Y")
=DATEDIF(Sales!A2,Sales!A5,"d")&"/"&DATEDIF(Sales!A5,Sales!A6,"d")
=DATEDIF(Sales!A4,DATE(2026,2,3),"YM")&"/"&DATEDIF(Sales!A4,DATE(2026,2,3),"MD")&"/"&DATEDIF(Sales!A4,DATE(2026,2,3),"YD")
=_xlfn.DAYS(Sales!A5,Sales!A4)+YEARFRAC(Sales!A4,Sales!A6)
=(TIME(17,30,0)-TIME(9,0,0))*24+HOUR(0.75)+MINUTE(TIME(1,20,0))
=DATEVALUE("2024-03-01")
=TEXT(Sales!A3,"dddd, mmmm d, yyyy")&" "&TEXT(Sales!A3,"yyyy-mm")
=TEXT(1234.5,"$#,##0.00")&" "&TEXT(TaxRate,"0.0%")&" INV-"&TEXT(7,"0000")
=PROPER(TRIM(Sales!B5))&UPPER(Sales!B2)&LOWER(Sales!C2)&LEN(Sales!B5)
=LEFT(Sales!C5,FIND("-",Sales!C5)-1)&RIGHT(Sales!D3,2)&MID(Sales!B2,6,2)&LEFT(Sales!E5)
=SUBSTITUTE("a.b.c",".","$&")&SUBSTITUTE("a.b.c",".","",2)&REPLACE("2023",4,1,"4")&REPT("*",3)
=FIND("x",Sales!B2)
=CONCATENATE(Sales!B2,": ",Sales!G2,Sales!E5)
=_xlfn.TEXTJOIN(", ",TRUE,Sales!E2:E6)&_xlfn.CONCAT(Sales!D2:D3)
=VALUE("12.5")+'Price List'!D2
=PMT(0.06/12,60,-25000)
=FV(0.04/12,120,-200)+PV(0.05,10,-1000)+IPMT(0.005,2,60,-25000)+NPER(0.005,-500,25000)
=NPV(0.08,Sales!G2:G5)+IRR({-1000,400,400,400})+SLN(9000,1000,5)
=MEDIAN(Sales!D2:D6)+LARGE(Sales!D2:D6,2)+SMALL(Sales!D2:D6,2)+RANK(40,Sales!D2:D6)+PRODUCT(Sales!D2:D3)
=STDEV(Sales!D2:D6)+PERCENTILE(Sales!D2:D6,0.9)
="1,200"*2+"15%"+ABS("$5")+ROUND("2.55",1)
="2024-03-01"+1
="3/1/2024"-"2/1/2024"
=IF(Sales!E5="","",1)+1
=IFERROR(-"","empty")&IFERROR(ROUND("",1),"empty")
=DOLLAR(1234.567)&DOLLAR(-5,0)&FIXED(1234.567,1)&FIXED(-1234.567,2,TRUE)
=CUMIPMT(0.005,60,25000,1,12,0)+CUMPRINC(0.005,60,25000,1,12,0)
=ROUND(XIRR({-1000,600,600},{45292,45474,45658}),6)+MIRR({-1000,400,400,400},0.1,0.12)
=NETWORKDAYS.INTL(Sales!A2,Sales!A6,"0000011",Sales!A3:A5)&"/"&NETWORKDAYS.INTL(Sales!A2,Sales!A6,7)
=WORKDAY.INTL(Sales!A3,10,11)
=HYPERLINK("https://a.example","Shop")&T(5)&T("x")
=GEOMEAN(2,8)+HARMEAN(2,8)+TRIMMEAN({1,2,3,4,100},0.4)
=SUMPRODUCT((TEXT(Sales!A2:A6,"yyyymm")="202403")*Sales!G2:G6)
=TEXT(Sales!A4,"ddd d mmm yy")&" "&TEXT(0.5625,"h:mm AM/PM")&" "&TEXT(1.5,"[h]:mm")&TEXT(-5,"0;(0)")
=LOOKUP(2,1/(Sales!E2:E6="open"),Sales!B2:B6)
=INDEX(Sales!G2:G6,MATCH(1,INDEX((Sales!B2:B6="Café Noir")*(Sales!E2:E6="open"),0),0))
`
  .trim()
  .split('\n');
