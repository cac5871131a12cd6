import { createElement } from "react"
import { renderToStaticMarkup } from "react-dom/server"
import { expect, test } from "vitest"
import { stripMarkdown } from "./preview-text.ts"
import { BotText, RichText } from "./rich-text.tsx"

/** What is drawn, in short: `[a …]` links, `[@name]` mentions, `[?…]` spoilers. */
const short = (html: string) =>
  html
    .replace(/ class="_[^"]*"/g, "")
    .replace(/^<span>(.*)<\/span>$/s, "$1")
    .replaceAll(' target="_blank" rel="noopener noreferrer"', "")
    .replace(/<span role="link" tabindex="0">(.*?)<\/span>/gi, "[$1]")
    .replace(/<span role="button"[^>]*><span>(.*?)<\/span><\/span>/gis, "[?$1]")
const drawn = (text: string) => short(renderToStaticMarkup(createElement(RichText, { text })))
const bot = (text: string, parseMode?: string) =>
  short(renderToStaticMarkup(createElement(BotText, { text, parseMode })))

test.each([
  ["**важно** и __тихо__, ++раз++ ~~два~~", "<b>важно</b> и <i>тихо</i>, <u>раз</u> <s>два</s>"],
  ["сло**во**м", "сло<b>во</b>м"],
  ["** не жирно** и ** тоже **", "** не жирно** и ** тоже **"],
  ["**две\nстроки**", "<b>две\nстроки</b>"],
  ["**a __b** c__", "<b>a <i>b</i></b> c"],
  ["||кто **убил**||", "[?кто <b>убил</b>]"],
  ["`**код**` и ```", "<code>**код**</code> и ```"],
  ["<b>x</b> & &amp; 1 < 2", "&lt;b&gt;x&lt;/b&gt; &amp; &amp;amp; 1 &lt; 2"],
  ["**<i>**", "<b>&lt;i&gt;</b>"],
  ["[сайт **наш**](https://a.ru/x?a=1&b=2)", '<a href="https://a.ru/x?a=1&amp;b=2">сайт <b>наш</b></a>'],
  ["[[1](https://a.ru) [2](ftp://a.ru)", '<a href="https://a.ru">[1</a> [2](ftp://a.ru)'],
  ["[a](javascript:alert(1)) **b**", "[a](javascript:alert(1)) <b>b</b>"],
  // Marks of an address are part of it.
  ["[инит](https://a.ru/__init__) **b**", '<a href="https://a.ru/__init__">инит</a> <b>b</b>'],
  ["https://a.ru/__init__.py **b**", '<a href="https://a.ru/__init__.py">https://a.ru/__init__.py</a> <b>b</b>'],
  ["**https://a.ru**", '<b><a href="https://a.ru">https://a.ru</a></b>'],
  ["см. https://a.ru, да", 'см. <a href="https://a.ru,">https://a.ru,</a> да'],
  ["[https://bank.ru](https://a.ru)", '<a href="https://a.ru">https://bank.ru</a>'],
  ["@anna (@anna_k) «@oleg» x@anna @ann @anna-да", "[@anna] ([@anna_k]) «[@oleg]» x@anna @ann [@anna]-да"],
  ["@привет @a123456789012345678901234567890123", "@привет @a123456789012345678901234567890123"],
  ["\u00000\u0000 `x`", "0 <code>x</code>"],
])("a person's %j", (text, html) => expect(drawn(text)).toBe(html))

test("what can be copied is what is shown", () => {
  const text = "**`__init__`** лежит на https://a.ru/__init__.py, ++[тут](https://a.ru)\nи ||там||++"
  expect(stripMarkdown(text)).toBe("__init__ лежит на https://a.ru/__init__.py, тут\nи там")
})

test.each([
  ["html", "<strong>Да</strong> <tg-spoiler>нет</tg-spoiler><br/>1", "<b>Да</b> [?нет]<br/>1"],
  ["HTML", '<span class="x tg-spoiler">a</span> <span class="x">b</span>', "[?a] &lt;span class=&quot;x&quot;&gt;b"],
  [
    "html",
    "<div>&lt;&#x41;&#66;&copy;&#x110000;&NBSP;</div>",
    "&lt;div&gt;&lt;AB&amp;copy;&amp;#x110000;\u00a0&lt;/div&gt;",
  ],
  ["html", "a\n<blockquote>b</blockquote>\n\nc", "a\n<blockquote>b</blockquote>\nc"],
  ["html", "<b>a<i>b</b>c</i> <u>d", "<b>a<i>b</i></b>c <u>d</u>"],
  [
    "html",
    "<script>alert(1)</script><img src=x onerror=alert(1)>",
    "&lt;script&gt;alert(1)&lt;/script&gt;&lt;img src=x onerror=alert(1)&gt;",
  ],
  ["html", '<a href="javascript:alert(1)">a</a><a href=" JavaScript:x">b</a><a>c</a>', "abc"],
  [
    "html",
    "<a href='tel:+7900'>a</a> <a data-href='http://x' HREF=tg://y>b</a>",
    '<a href="tel:+7900">a</a> <a href="tg://y">b</a>',
  ],
  [
    "html",
    '<a href="https://a.ru">a <a href="https://b.ru">b</a> https://c.ru @anna</a>',
    '<a href="https://a.ru">a b https://c.ru @anna</a>',
  ],
  ["markdownv2", "*a* __b__ _c_ ~d~ ||e||", "<b>a</b> <u>b</u> <i>c</i> <s>d</s> [?e]"],
  ["markdownv2", "\\*a\\* 1\\.5 \\> \\x *b\\**", "*a* 1.5 &gt; \\x <b>b*</b>"],
  ["markdownv2", "```js\na_b_c *d*\n``` `e_f_`", "<pre>a_b_c *d*\n</pre> <code>e_f_</code>"],
  ["markdown", "*a* _b_ __c__ \\*", "<b>a</b> <i>b</i> _<i>c</i>_ \\*"],
  [
    "markdown",
    "[x](https://a.ru/a_b_c) https://b.ru/a_b_c @my_own_bot",
    '<a href="https://a.ru/a_b_c">x</a> <a href="https://b.ru/a_b_c">https://b.ru/a_b_c</a> [@my_own_bot]',
  ],
  ["", "**a** <b>b</b> @anna", "**a** &lt;b&gt;b&lt;/b&gt; [@anna]"],
])("a bot's %s %j", (mode, text, html) => expect(bot(text, mode)).toBe(html))

test("a long text, drawn in pieces, is whole", () => {
  const text = `${"👍🏽 слово\n".repeat(3000)}${"👍🏽".repeat(3000)} конец`
  expect(drawn(text).replace(/<.*?>/g, "")).toBe(text)
})

test.each([
  ["`a`", "a"],
  ["||a||", "a"],
  ["**[a](https://a.ru)** ", "a "],
  ["https://a.ru ", "https://a.ru "],
  ["@anna ", "@anna "],
])("thousands of %j get no elements without end, and all their words", (mark, word) => {
  const html = drawn(mark.repeat(30_000))
  const count = html.match(/<\w|\[/g)!.length
  expect(count).toBeGreaterThanOrEqual(2000)
  expect(count).toBeLessThan(4100)
  expect(html.replace(/<.*?>|\[\?|\[|\]/g, "")).toBe(word.repeat(30_000))
})

test("accents don't pile up, however they are written", () => {
  const pile = "\u0301".repeat(500)
  const marks = [
    drawn(`a${pile}`),
    drawn(`**a${pile}**`),
    drawn(`a${"\u0301\u2060".repeat(500)}`),
    bot(`<a href="https://a.ru">a${"&#769;".repeat(500)}</a>`, "html"),
  ]
  for (const html of marks) expect(html.match(/\u0301/g)).toHaveLength(8)
  expect(drawn("й ё é 👍🏽 ❤️ שָׁלוֹם")).toBe("й ё é 👍🏽 ❤️ שָׁלוֹם")
})

test("no arrangement of marks holds up the page", () => {
  const signs = [
    "*",
    "** a",
    "**a ",
    "__ ",
    "`",
    "```",
    "[",
    "](",
    "[a](",
    "[a](http://",
    "||",
    "_",
    "\\",
    "@",
    "@abcd ",
  ]
  const tags = ["<", "<a ", "<a a=", '<a b="', `<a b="'`, "<a b=<a ", '<a b="<a "', "<b>", "</b>", "<i></b>", "&", "&#"]
  // A second in all; a step that looks back at the text for each mark would run into the time limit.
  for (const sign of [...signs, ...tags, "\u00001\u0000"]) {
    const text = `${sign.repeat(30_000 / sign.length)} **b`
    drawn(text)
    for (const mode of ["html", "markdown", "markdownv2"]) bot(text, mode)
  }
}, 120_000)
