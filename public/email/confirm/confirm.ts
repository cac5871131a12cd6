/**
 * Trades the token in the page's address for a confirmation from the server, and writes the
 * outcome into the elements "title" and "text", which both have to exist.
 */
const show = (title: string, text: string) => {
  document.getElementById("title")!.textContent = title
  document.getElementById("text")!.textContent = text
}

async function confirmEmail(token: string | null) {
  if (!token) return show("Ссылка неполная", "Откройте ссылку из письма целиком.")
  try {
    const response = await fetch("/api/auth/email/confirm", {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify({ token }),
      signal: AbortSignal.timeout(20_000),
    })
    const { ok, error } = (await response.json()) as { ok?: boolean; error?: string }
    // A refusal may be an error status or a body without ok.
    if (response.ok && ok) show("Почта подтверждена", "Можно закрыть эту страницу и пользоваться аккаунтом.")
    else show("Не получилось подтвердить", error || "Ссылка недействительна или уже использована.")
  } catch {
    // Twenty seconds without an answer and a body that isn't JSON end here too.
    show("Нет связи", "Проверьте интернет и откройте ссылку ещё раз.")
  }
}

void confirmEmail(new URLSearchParams(location.search).get("token"))
