/*
 * Shows the board's listings with search, categories and filters, and adds further pages below the
 * ones already there. `BoardFeed` holds the filters and the page number; `useFeed` turns them into
 * a query, loads it and joins the pages. Filter edits go through `change`, which also returns to
 * the first page. The categories come from the parent as a separate load, so they and the listings
 * can fail and be retried apart from each other.
 */
import type { BoardCategory, BoardFeedPage, BoardListing, BoardMeta, CategoryField } from "@contract/board.ts"
import { useRef, useState } from "react"
import { sleep } from "@/core/base/async.ts"
import { type Load, useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { Empty, SearchField, Waiting } from "@/core/ui/kit.ts"
import { AdSlot } from "../ads/ad-slot.tsx"
import css from "./board.module.css"
import { BOARD_SORTS, KINDS, kindLabel } from "./board-texts.ts"
import feedCss from "./feed.module.css"
import { type Filters, NO_FILTERS, queryOf } from "./feed-query.ts"
import { ListingCard } from "./listing-card.tsx"

/**
 * Each load waits this long before it asks, whether a letter was typed or "Показать ещё" was
 * pressed.
 */
const TYPING_MS = 200

interface Props {
  /**
   * The whole load and not just its data, because the feed also shows its error and can start it
   * again.
   */
  meta: Load<BoardMeta>
  onOpen: (listing: BoardListing) => void
  onCreate: () => void
}

/** The listings that fit the filters, page after page. */
function useFeed(filters: Filters, page: number) {
  // The query for page 0 serves as the name of a set of filters: pages are joined only while it
  // stays the same.
  const first = queryOf(filters, 0)
  const query = queryOf(filters, page)
  // A ref, so that the loader can read the list on screen without that list being a dependency,
  // which would start another load after each answer.
  const shown = useRef<{ first: string; items: BoardListing[] }>(undefined)
  const load = useLoad(
    async (signal) => {
      await sleep(TYPING_MS, signal)
      const answer = await api<BoardFeedPage>(`/api/board/feed?${query}`, { signal })
      // Earlier items are kept only for a later page under the same filters. Page 0, or any change
      // of filters, starts from an empty list.
      const before = page > 0 && shown.current?.first === first ? shown.current.items : []
      // A new listing pushes others onto the next page.
      const known = new Set(answer.items.map(({ id }) => id))
      // The fresh copy of a listing wins and the older one is dropped. If the last listing of page
      // 0 is pushed to page 1, it comes a second time with page 1 and is shown once, there; two
      // with one id would also clash as React keys. The same step keeps a reload of the current
      // page from doubling it. `first` and `page` are stored to tell what the list belongs to.
      return { ...answer, first, page, items: [...before.filter(({ id }) => !known.has(id)), ...answer.items] }
    },
    [first, query, page],
    // The person's own listings appear and go at once, and what they buy is one fewer.
    { on: ["board:listing", "escrow:updated"] },
  )
  // Has to follow each render, so that the next load adds to what is on screen now.
  shown.current = load.data
  return load
}

export function BoardFeed({ meta, onOpen, onCreate }: Props) {
  const [filters, setFilters] = useState(NO_FILTERS)
  const [page, setPage] = useState(0)
  const { data, error, loading, reload } = useFeed(filters, page)
  const categories = meta.data?.categories ?? []
  // The filters hold keys, and the categories are looked up anew on each render. Both are
  // undefined for an empty key or until the categories arrive, and `child` is sought only within
  // the chosen `top`.
  const top = categories.find(({ key }) => key === filters.top)
  const child = top?.children?.find(({ key }) => key === filters.child)

  // Merges into the latest filters, so two changes in a row don't undo each other. Going back to
  // page 0 is needed because the new filters may not have as many pages. It doesn't clear what
  // depends on a category: a caller that changes `top` must reset `child` and `attrs` in the same
  // call.
  const change = (next: Partial<Filters>) => {
    setFilters((old) => ({ ...old, ...next }))
    setPage(0)
  }
  // Pages count from 0: with 20 a page and 45 in total, page 1 gives 40 < 45 and there is more,
  // page 2 gives 60 and there isn't. It uses the page of the loaded answer, not the one asked for,
  // so the button stays in place while the next page loads.
  const hasMore = data !== undefined && (data.page + 1) * data.per < data.total
  // Every retry button here uses this: it reloads just the part that failed, or both if both did.
  const retry = () => {
    if (error) void reload()
    if (meta.error) void meta.reload()
  }
  /** The next page may have been asked for already and have failed: then it is loaded again. */
  const showMore = (next: number) => (next === page ? void reload() : setPage(next))

  // A failure of the categories is told only once there are listings; before that, `Waiting`
  // speaks for the feed. The key on `details` makes a new block for each subcategory, so it opens
  // again even if the person closed the last one. The grid is marked busy for page 0 only, since
  // adding a page leaves the listings in it valid.
  return (
    <div className={css.feed}>
      <div className={feedCss.search}>
        <SearchField text={filters.text} placeholder="Поиск по Доске" onChange={(text) => change({ text })} />
        <button type="button" className="btn primary" onClick={onCreate}>
          Продать
        </button>
      </div>
      {data && !meta.data && meta.error && <Failed error={meta.error} onRetry={retry} />}
      <fieldset className="chips" aria-label="Категория">
        <button type="button" aria-pressed={!top} onClick={() => change({ top: "", child: "", attrs: {} })}>
          Все
        </button>
        {categories.map((category) => (
          <CategoryChip
            key={category.key}
            category={category}
            isOn={category === top}
            onPress={() => change({ top: category.key, child: "", attrs: {} })}
          />
        ))}
      </fieldset>
      {top?.children && (
        <fieldset className="chips" aria-label={top.title}>
          {top.children.map((category) => (
            <CategoryChip
              key={category.key}
              category={category}
              isOn={category === child}
              onPress={() => change({ child: category === child ? "" : category.key, attrs: {} })}
            />
          ))}
        </fieldset>
      )}
      <div className={feedCss.filters}>
        <select
          className="input"
          aria-label="Порядок"
          value={filters.sort}
          onChange={({ target }) => change({ sort: target.value as Filters["sort"] })}
        >
          {BOARD_SORTS.map(([key, label]) => (
            <option key={key} value={key}>
              {label}
            </option>
          ))}
        </select>
        <select
          className="input"
          aria-label="Выдача"
          value={filters.kind}
          onChange={({ target }) => change({ kind: target.value as Filters["kind"] })}
        >
          <option value="">Любая выдача</option>
          {KINDS.map((kind) => (
            <option key={kind} value={kind}>
              {kindLabel(kind)}
            </option>
          ))}
        </select>
        <label className={feedCss.tick}>
          <input
            type="checkbox"
            checked={filters.inStock}
            onChange={({ target }) => change({ inStock: target.checked })}
          />{" "}
          в наличии
        </label>
      </div>
      {child?.fields && child.fields.length > 0 && (
        <details key={child.key} className={feedCss.more} open>
          <summary>Фильтры «{child.title}»</summary>
          <div className={feedCss.filters}>
            {child.fields.map((field) => (
              <AttrFilter
                key={field.key}
                field={field}
                attrs={filters.attrs}
                onChange={(key, value) => change({ attrs: { ...filters.attrs, [key]: value } })}
              />
            ))}
          </div>
        </details>
      )}

      <AdSlot place="board" style={{ margin: 0 }} />
      {!data ? (
        <Waiting error={error} onRetry={retry} />
      ) : data.items.length === 0 ? (
        <Empty icon="search" title="Ничего не найдено" text="Попробуйте другую категорию или снимите фильтры." />
      ) : (
        <div className={css.grid} aria-busy={loading && page === 0}>
          {data.items.map((listing) => (
            <ListingCard key={listing.id} l={listing} onOpen={onOpen} />
          ))}
        </div>
      )}
      {data && error && <Failed error={error} onRetry={retry} />}
      {hasMore && (
        <button type="button" className="btn block" disabled={loading} onClick={() => showMore(data.page + 1)}>
          {loading ? "…" : "Показать ещё"}
        </button>
      )}
      {data && (
        <p className={feedCss.foot}>
          {data.total} объявлений
          {meta.data?.rub_per_vlm && ` · 1 USDT VLM ≈ ${meta.data.rub_per_vlm.toFixed(2)} ₽`}
        </p>
      )}
    </div>
  )
}

/**
 * Stands beside listings that are already shown, so a failed reload doesn't take them away.
 */
const Failed = ({ error, onRetry }: { error: Error; onRetry: () => void }) => (
  <p className="error">
    {error.message}{" "}
    <button type="button" className={feedCss.again} onClick={onRetry}>
      Повторить
    </button>
  </p>
)

/**
 * An empty category stays pressable and only loses its number.
 */
function CategoryChip({ category, isOn, onPress }: { category: BoardCategory; isOn: boolean; onPress: () => void }) {
  const { title, count } = category
  return (
    <button type="button" aria-pressed={isOn} onClick={onPress}>
      {title}
      {count > 0 && ` · ${count}`}
    </button>
  )
}

/**
 * Gets all the attributes and not one value, because a number field reads two of them. Values are
 * strings, and an empty string means nothing is set.
 */
interface FilterProps {
  field: CategoryField
  attrs: Filters["attrs"]
  onChange: (key: string, value: string) => void
}

/**
 * The field's type picks the control. A type other than "number", "bool" or "select" gets a plain
 * text input, so a new kind of field can still be filled in.
 */
function AttrFilter({ field: { key, label, type, options = [] }, attrs, onChange }: FilterProps) {
  // The name is passed in and not taken from `key`, since a range needs two inputs with names of
  // their own. The empty string for a missing value keeps the input controlled by React from the
  // start.
  const input = (name: string, hint: string, inputMode: "decimal" | "text") => (
    <input
      className="input"
      inputMode={inputMode}
      placeholder={hint}
      aria-label={hint}
      value={attrs[name] ?? ""}
      onChange={({ target }) => onChange(name, target.value)}
    />
  )
  // A range is kept under two names made from the key: a field "area" fills "area_min" and
  // "area_max", and "area" itself isn't used. Either end may be left empty.
  if (type === "number") {
    return (
      <span className={feedCss.range}>
        {input(`${key}_min`, `${label} от`, "decimal")}
        {input(`${key}_max`, `${label} до`, "decimal")}
      </span>
    )
  }
  // Writes "true" or an empty string, never "false": unticking lifts the condition and doesn't ask
  // for listings without the feature.
  if (type === "bool") {
    return (
      <label className={feedCss.tick}>
        <input
          type="checkbox"
          checked={attrs[key] === "true"}
          onChange={({ target }) => onChange(key, target.checked ? "true" : "")}
        />
        {label}
      </label>
    )
  }
  // In the list, the first option has an empty value and the field's label as its text, so it
  // names the control and also clears the choice.
  if (type !== "select") return input(key, label, "text")
  return (
    <select
      className="input"
      aria-label={label}
      value={attrs[key] ?? ""}
      onChange={({ target }) => onChange(key, target.value)}
    >
      <option value="">{label}</option>
      {options.map((option) => (
        <option key={option}>{option}</option>
      ))}
    </select>
  )
}
