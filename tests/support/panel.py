"""A panel in the corner of the screen, with the program's icon."""
from program import press, start, wait_until, xdotool


def start_panel():
    start(("trayer", "--edge", "top", "--align", "right", "--widthtype", "request", "--height", "24"))


def click_icon(button):
    xdotool("mousemove", "1268", "12", "click", str(button), "sleep", "0.2")


def choose_at_icon(action, product="Parlomo"):
    """In the window that a right click opens."""
    click_icon(3)
    wait_until(action, lambda: press(product, action))
