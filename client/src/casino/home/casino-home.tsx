/*
 * Builds the casino's front page, the promotions page and the invitation to sign in. CasinoHome
 * takes the games from the casino context and sorts them into rails and a grid, between the top
 * and bottom that the context supplies. PromoCard is shared: the front page shows a short form of
 * the first few promotions, PromoPage shows them all in full.
 */
import { cls } from "@/core/ui/cls.ts"
import type { IconName } from "@/core/ui/icon.tsx"
import { Icon } from "@/core/ui/kit.ts"
import { CategoryTabs, pickGames, toneStyle } from "../catalog/catalog-pages.tsx"
import { GameGrid } from "../catalog/game-card.tsx"
import { GameRail } from "../catalog/game-rail.tsx"
import { GameSearch } from "../catalog/game-search.tsx"
import { SectionHead } from "../catalog/section-head.tsx"
import { useCasino } from "../context.tsx"
import { useGameLists } from "../game-lists.ts"
import { isNewGame, isSlot, popularGames } from "../games.ts"
import { bannerPicture, TournamentCard } from "../rating/rating.tsx"
import { LevelStrip, StatusCard } from "../status/status.tsx"
import { BannerCarousel, PromoAction } from "./banner-carousel.tsx"
import css from "./banners.module.css"
import { type CasinoPromotion, casinoPromotions } from "./offers.ts"

/**
 * popularGames has already sorted by plays, so the cut keeps the twelve most played; with fewer
 * slots played in the week the rail is shorter.
 */
const POPULAR = 12
/**
 * The first three that apply to this player: the order in casinoPromotions decides what the front
 * page shows.
 */
const MINI_PROMOS = 3

export function CasinoHome() {
  const casino = useCasino()
  const { games, top, bottom } = casino
  // The hook also subscribes, so the rail follows when a game is played while the page is mounted.
  const [, recent] = useGameLists()
  // Feeds the new and popular rails and the full grid. Games that aren't slots go to the crash
  // rail by the same test, so none falls between the two; the recent rail draws on both kinds.
  const slots = games.filter(isSlot)
  return (
    <>
      {top}
      <BannerCarousel />
      <CategoryTabs active="" />
      <GameSearch />
      <GameRail title="Вы недавно играли" icon="history" href="#/slots/recent" games={pickGames(games, recent)} />
      <GameRail title="Новинки" icon="sparkles" href="#/slots/new" games={slots.filter(isNewGame)} />
      <GameRail title="Популярные" icon="flame" href="#/slots/hit" games={popularGames(slots).slice(0, POPULAR)} />
      <section>
        <SectionHead title="Турниры" icon="trophy" count={1} href="#/tournaments" />
        <TournamentCard />
      </section>
      <section className={css.statuses}>
        <SectionHead title="Статусы" icon="crown" href="#/vip" />
        <StatusCard />
        <LevelStrip />
      </section>
      <GameRail title="Crash и мини-игры" icon="rocket" href="#/crash" games={games.filter((game) => !isSlot(game))} />
      <section>
        <SectionHead title="Акции" icon="gift" href="#/promo" />
        <div className={css.promos}>
          {casinoPromotions(casino)
            .slice(0, MINI_PROMOS)
            .map((promo) => (
              <PromoCard key={promo.id} promo={promo} mini />
            ))}
        </div>
      </section>
      <section>
        <SectionHead title="Все слоты" icon="slots" count={slots.length} href="#/slots" />
        <GameGrid games={slots} />
      </section>
      {bottom}
    </>
  )
}

/**
 * The mini form leaves out the text and the terms. A promotion with "done" shows that wording on a
 * disabled button in place of its action, so it can't be started again from here.
 */
export function PromoCard({ promo, mini = false }: { promo: CasinoPromotion; mini?: boolean }) {
  const { kicker, title, text, picture, accent, action, done, terms } = promo
  return (
    <article className={css.promo} style={toneStyle(accent)}>
      <span className={css.picture} style={{ backgroundImage: `url(${bannerPicture(picture)})` }} />
      <small>{kicker}</small>
      <h3>{title}</h3>
      {!mini && (
        <>
          <p>{text}</p>
          <details>
            <summary>Условия</summary>
            <ul>
              {terms.map((term) => (
                <li key={term}>{term}</li>
              ))}
            </ul>
          </details>
        </>
      )}
      {done ? (
        <button type="button" className="btn sm" disabled>
          <Icon name="check" size={16} /> {done}
        </button>
      ) : (
        <PromoAction action={action} className={cls("btn sm", mini ? "ghost" : "amber")} />
      )}
    </article>
  )
}

export function PromoPage() {
  // Built again on each render, so the cards follow changes in the context such as a bonus being
  // taken.
  const promotions = casinoPromotions(useCasino())
  return (
    <section>
      <SectionHead title="Акции и бонусы" icon="gift" />
      <div className={css.promos}>
        {promotions.map((promo) => (
          <PromoCard key={promo.id} promo={promo} />
        ))}
      </div>
    </section>
  )
}

/** In place of what only somebody signed in can see. */
export function LoginNeeded({ text, icon = "crown" }: { text: string; icon?: IconName }) {
  // Opens the login, whereas the guest steps of the promotions lead to the registration.
  const { auth } = useCasino()
  return (
    <section className={css.login}>
      <Icon name={icon} size={40} stroke={1.5} />
      <p>{text}</p>
      <button type="button" className="btn amber" onClick={() => auth("login")}>
        Войти
      </button>
    </section>
  )
}
