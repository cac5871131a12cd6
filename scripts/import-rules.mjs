/*
 * Lists the sources under client/src, service and public through git, reads the imports of each
 * with a regular expression and checks them against the allowed order and areas. The same pass
 * records what each file loads at run time, and a second pass follows those records from service
 * and public to find client code that needs React or a page. Both passes collect their findings,
 * so one run reports them all. Paths are relative to the working directory, which must be the
 * repository root.
 */
import { execFileSync } from "node:child_process"
import { readFileSync } from "node:fs"
import { dirname, join } from "node:path"

// Who may import whom. Another area may be loaded by `import()`: that is how screens are reached.

/** A folder imports only what stands before it in its list. */
const ORDERS = {
  "client/src/core": "base net native ui vault media links chats notifications session hooks",
  "client/src/social": "shared people list folders channels comments info live reports stories",
  "client/src/calls": "shared media one group screen",
  "client/src/conversation": "shared engine model stickers render editor composer screen",
  "client/src/account": "shared referral approvals qr entry settings",
  "client/src/wallet": "shared deposit",
  "client/src/services": "shared profile ads deals board dating gifts bots hub",
  "client/src/casino": "catalog status legal frame bets bonus rating home cabinet site",
  service: "base people chats social account calls wallet exchange market casino",
}

/**
 * Static forms must begin a line but may span several; `import()` is found anywhere. Only
 * double-quoted paths match.
 */
const IMPORT = /^(?:import|export)\b[^"']*?\bfrom "([^"]+)"|^import "([^"]+)"|\bimport\("([^"]+)"\)/gm
const PAGE = /\b(?:document|window|localStorage|sessionStorage)\./
const COMMENTS = /\/\*[\s\S]*?\*\/|\/\/.*/g
const isTest = (file) => /\.(test|spec)\.tsx?$/.test(file)

/** "client/src/wallet/shared/money.ts": ["wallet", "shared"] */
const placeIn = (root, file) => (file.startsWith(`${root}/`) ? file.slice(root.length + 1).split("/") : undefined)

function wrongOrder(from, to) {
  for (const [root, list] of Object.entries(ORDERS)) {
    const [importer, inFolder] = placeIn(root, from) ?? []
    const [imported] = placeIn(root, to) ?? []
    const order = list.split(" ")
    // Files lying directly in the root, and targets outside its listed folders, are not judged
    // here.
    if (!inFolder || !order.includes(imported)) continue
    if (!order.includes(importer)) return `${root} has no folder "${importer}" in its order`
    // In wallet, "shared deposit" gives 0 and 1: deposit may import shared, but not the reverse.
    // Equal positions pass.
    if (order.indexOf(imported) > order.indexOf(importer)) return `in ${root}, ${imported} stands above ${importer}`
  }
}

function wrongArea(from, to) {
  const [area, inArea] = placeIn("client/src", from) ?? []
  const [other, inOther, ...deeper] = placeIn("client/src", to) ?? []
  // Files directly in client/src, such as screens.ts, belong to no area and pass.
  if (!inArea || !inOther || area === other || other === "core") return
  if (area === "core") return "core imports no area"
  if (inOther !== "shared" || deeper.length === 0) {
    return "of another area only what lies in its shared/ folder; its screens come from screens.ts"
  }
}

const files = execFileSync("git", ["ls-files", "-co", "--exclude-standard", "client/src", "service", "public"], {
  encoding: "utf8",
})
const wrong = []
/** What runs with each file: types don't. */
const runs = new Map()
for (const file of files.split("\n")) {
  if (!/\.tsx?$/.test(file) || isTest(file)) continue
  let text
  try {
    text = readFileSync(file, "utf8")
  } catch {
    // Git still lists a tracked file that was deleted but not staged.
    continue
  }
  runs.set(file, [])
  for (const [statement, named, bare, lazy] of text.matchAll(IMPORT)) {
    const spec = named ?? bare ?? lazy
    // A package name leaves `to` false, so no rule applies to it.
    const to = spec.startsWith("@/") ? `client/src/${spec.slice(2)}` : spec.startsWith(".") && join(dirname(file), spec)
    // `import()` is excused from the area rule only; folder order still binds it.
    const why = to && ((lazy ? undefined : wrongArea(file, to)) ?? wrongOrder(file, to))
    if (why) wrong.push(`${file}\n  imports ${to}: ${why}`)
    if (!/^\w+ type\b/.test(statement)) runs.get(file).push(to || spec)
  }
}

// The service runs in Node, where there is no page, and the pages of public/ have no React.
for (const root of ["service", "public"]) {
  const reached = new Set([...runs.keys()].filter((file) => placeIn(root, file)))
  // A Set's loop also visits entries added meanwhile, so this follows imports to any depth, and
  // circles end.
  for (const file of reached) {
    const brought = runs.get(file) ?? []
    for (const to of brought) reached.add(to)
    if (!placeIn("client/src", file)) continue
    const hasReact = file.endsWith(".tsx") || brought.some((to) => /^react\b|\.css$/.test(to))
    // Comments are cut first, so that mentioning `window.` in one doesn't count.
    const usesPage = root === "service" && PAGE.test(readFileSync(file, "utf8").replace(COMMENTS, ""))
    if (hasReact || usesPage) wrong.push(`${file}\n  needs ${hasReact ? "React" : "a page"}: ${root}/ runs it too`)
  }
}
if (wrong.length) {
  console.error(wrong.join("\n"))
  // Imported by test.mjs, this ends that whole run before its later steps.
  process.exit(1)
}
